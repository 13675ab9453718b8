import { useEffect, useRef, useState } from "react"

import { Check, Secret } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { nameOf, plainName } from "../../ui/paths"
import { counted, firstOf, moment } from "../../ui/text"
import { notInBackups } from "./contents"
import { type OpenBackup, readBackup, restore } from "./restore"

interface RestoreBackupProps {
  userId: string
  path: string
  close: () => void
}

/** Shows what is in a backup, and restores it if the user agrees. */
export function RestoreBackup({ userId, path, close }: RestoreBackupProps) {
  const [password, setPassword] = useState("")
  const [backup, setBackup] = useState<OpenBackup | null>(null)
  const [skips, setSkips] = useState(true)

  const field = useRef<HTMLInputElement>(null)

  const open = async () => {
    try {
      setBackup(await readBackup(userId, path, password))
    } catch (reason) {
      field.current?.select()
      throw reason
    }
  }
  const bring = async () => {
    await restore(userId, backup!, skips)
    close()
  }
  return (
    <Panel
      title="Restore backup"
      close={close}
      main={backup ? { label: "Restore", act: bring } : { label: "Open backup", act: open }}
    >
      {backup ? (
        <>
          <Contents {...backup} />
          {backup.known.size > 0 && (
            <Check
              label={`Skip ${counted(backup.known.size, "item")} already in this vault`}
              checked={skips}
              change={setSkips}
            />
          )}
        </>
      ) : (
        <>
          <p className="quiet">{plainName(nameOf(path))}</p>
          <Secret ref={field} autoFocus label="Backup password" value={password} change={setPassword} />
        </>
      )}
    </Panel>
  )
}

const kinds: [string, string][] = [
  ["Hosts", "host"],
  ["Keys", "ssh-key"],
  ["Identities", "identity"],
]

function Contents({ exportedAt, entries, folders }: OpenBackup) {
  const found = kinds.map(([title, kind]) => ({
    title,
    names: entries.filter((entry) => entry.kind === kind).map(({ label }) => label),
  }))
  found.push({ title: "Folders", names: folders.map(({ name }) => name) })

  // The field that had the focus is no longer shown.
  const facts = useRef<HTMLDListElement>(null)
  useEffect(() => facts.current!.closest("form")!.querySelector<HTMLElement>(".main")!.focus(), [])
  return (
    <>
      <p className="quiet">
        Created {moment(exportedAt)}. Its items are added to this vault. Nothing is replaced. {notInBackups}
      </p>
      <dl className="facts" ref={facts}>
        {found.map(({ title, names }) => (
          <Fact key={title} title={title} names={names} />
        ))}
      </dl>
    </>
  )
}

const Fact = ({ title, names }: { title: string; names: string[] }) => (
  <>
    <dt>{title}</dt>
    <dd>
      <b>{names.length}</b> {firstOf(names, 30)}
    </dd>
  </>
)

import { useEffect, useRef, useState } from "react"

import { Secret } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { firstOf, moment } from "../../ui/text"
import { goHome } from "../goHome"
import { edit } from "../hosts/view"
import { type OpenBackup, readBackup, restore } from "./restore"

interface RestoreBackupProps {
  userId: string
  path: string
  close: () => void
}

/** Shows what a backup would bring, and brings it if that is wanted. */
export function RestoreBackup({ userId, path, close }: RestoreBackupProps) {
  const [password, setPassword] = useState("")
  const [backup, setBackup] = useState<OpenBackup | null>(null)

  const look = async () => setBackup(await readBackup(userId, path, password))
  const bring = async () => {
    await restore(userId, backup!)
    close()
    edit(null)
    await goHome("hosts")
  }
  return (
    <Panel
      title="Restore backup"
      close={close}
      main={backup ? { label: "Restore", act: bring } : { label: "Open backup", act: look }}
    >
      {backup ? (
        <Contents {...backup} />
      ) : (
        <Secret autoFocus label="Password" value={password} change={setPassword} />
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

  // The field that had the keyboard is gone.
  const facts = useRef<HTMLDListElement>(null)
  useEffect(() => facts.current!.closest("form")!.querySelector<HTMLElement>(".main")!.focus(), [])
  return (
    <>
      <p className="quiet">
        Created {moment(exportedAt)}. Everything in it is added to this vault. Nothing is replaced, so items
        you still have will appear twice.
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

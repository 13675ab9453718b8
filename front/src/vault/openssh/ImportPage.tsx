import { useEffect, useMemo, useRef, useState } from "react"

import { useActions } from "../../ui/actions"
import { Buttons } from "../../ui/Form"
import { useKeyboardAfter } from "../../ui/keyboard"
import { countedAll } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import { useHosts } from "../hosts/store"
import { useKeys } from "../keys/store"
import { FoundHosts, columnsOf, isOpen } from "./FoundHosts"
import { FoundKeys } from "./FoundKeys"
import { LeftOut } from "./LeftOut"
import { type FoundKey, type Scan, keysFor, planOf, toggled, untickedIn } from "./plan"
import { importHosts } from "./importHosts"
import { closeImport, scan, usualPath } from "./openImport"
import "./ImportPage.css"

const unread: { path: string; scan: Scan } = {
  path: "",
  scan: { path: "", hosts: [], keys: [], patterns: [], matches: [], skipped: [], warnings: [] },
}
const none: ReadonlySet<string> = new Set()
const isNew = ({ known, certificate }: FoundKey) => !known || !!certificate

/** Shows what can be imported from an OpenSSH configuration. Nothing is stored until the user confirms. */
export function ImportPage() {
  const [path, setPath] = useState(usualPath)
  /** The scanned configuration and its path. */
  const [found, setFound] = useState(unread)
  /** The names of hosts and paths of keys that the user has deselected. */
  const [unticked, setUnticked] = useState(none)
  /** The names of the hosts that have just been imported. They stay on the page if a key couldn't be. */
  const [taken, setTaken] = useState(none)
  const [passphrases, setPassphrases] = useState<Record<string, string>>({})
  const [refusals, setRefusals] = useState<Record<string, string>>({})
  const { run, sends, error } = useAction()

  const { hosts } = useHosts()
  const { keys: stored } = useKeys()
  const plan = useMemo(() => planOf(found.scan, hosts.values(), stored.values()), [found, hosts, stored])
  const columns = useMemo(() => columnsOf(plan.hosts), [plan])
  const keys = keysFor(plan, unticked)
  const wanted = {
    hosts: plan.hosts.filter((host) => isOpen(host) && !unticked.has(host.name)),
    keys: keys.filter((key) => !isNew(key) || !unticked.has(key.path)),
  }
  const toggle = (key: string) => setUnticked(toggled(unticked, plan.hosts, key))

  const read = async () => {
    setFound(unread)
    setTaken(none)
    const next = await scan(path)
    setUnticked(untickedIn(planOf(next, hosts.values(), stored.values())))
    setFound({ path, scan: next })
  }
  useEffect(() => void run(read), [])
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => {
    const field = (selector: string) => form.current!.querySelector<HTMLElement>(selector)
    if (found.path) (field(".key input[type=password]") ?? field(".main"))!.focus()
  }, [found])
  useEffect(
    () =>
      form.current!.querySelector<HTMLInputElement>(".key:has([role=alert]) input[type=password]")?.select(),
    [refusals],
  )

  const importChosen = async () => {
    const refusals = await importHosts(plan, wanted, passphrases)
    setTaken(new Set([...taken, ...wanted.hosts.map(({ name }) => name)]))
    setRefusals(refusals)
    if (!Object.keys(refusals).length) closeImport()
  }
  const cancel = { label: "Cancel", keys: "Escape", act: closeImport }
  const newKeys = wanted.keys.filter(isNew)
  const offer = countedAll([wanted.hosts.length, "host"], [newKeys.length, "key"])
  const main =
    path !== found.path
      ? { label: "Read file", act: read }
      : offer
        ? { label: `Import ${offer}`, act: importChosen }
        : { label: "Done", act: closeImport }

  const actions = useActions(() => [[cancel]])
  useEffect(() => actions(form.current) as () => void, [])
  useKeyboardAfter()
  return (
    <form ref={form} className="import-page" aria-label="Import from OpenSSH" {...sends(main)}>
      <header className="head">
        <h2>Import</h2>
        <input
          aria-label="Configuration file"
          autoFocus
          spellCheck={false}
          value={path}
          onChange={(event) => setPath(event.target.value)}
        />
        <Buttons main={main} others={[cancel]} run={run} owner />
      </header>
      <div className="found" style={columns}>
        {error && <p role="alert">{error}</p>}
        <FoundHosts hosts={plan.hosts} unticked={unticked} taken={taken} toggle={toggle} />
      </div>
      <aside>
        <FoundKeys
          keys={keys}
          unticked={unticked}
          toggle={toggle}
          passphrases={passphrases}
          type={(path, passphrase) => setPassphrases({ ...passphrases, [path]: passphrase })}
          refusals={refusals}
        />
        <LeftOut scan={found.scan} />
      </aside>
    </form>
  )
}

import { type CSSProperties, useState } from "react"

import { nameOf, plainName } from "../../ui/paths"
import { List } from "../../ui/List"
import { State } from "../../ui/State"
import { counted, plain } from "../../ui/text"
import { titleIfCut } from "../../ui/titleIfCut"
import { addressOf } from "../hosts/search"
import type { FoundHost } from "./plan"

interface FoundHostsProps {
  hosts: FoundHost[]
  unticked: ReadonlySet<string>
  /** The names of the hosts that have just been imported. */
  taken: ReadonlySet<string>
  toggle: (name: string) => void
}

const addressIn = (host: FoundHost) => addressOf({ ...host, host: host.hostname })

/** The width of a column's longest text, in characters. */
const widthOf = (texts: string[]) => texts.reduce((most, { length }) => Math.max(most, length), 3)

const keysIn = ({ keys }: FoundHost) => keys.map(nameOf).join(", ")
const wayIn = ({ jumpHosts }: FoundHost) => jumpHosts.join(", ")

/** The widths of the columns. */
export const columnsOf = (hosts: FoundHost[]) =>
  ({
    "--names": widthOf(hosts.map(({ name }) => name)),
    "--keys": widthOf(hosts.map(keysIn)),
    "--ways": widthOf(hosts.map(wayIn)),
  }) as CSSProperties

/** Whether there is anything to import: the vault doesn't have this host yet, or has it differently. */
export const isOpen = ({ known, elsewhere, newForwards }: FoundHost) =>
  !known || !!elsewhere || newForwards.length > 0

/** Says what an import changes in a host of the vault. */
function inVault({ name, known, elsewhere, newForwards, isDeleted }: FoundHost) {
  if (elsewhere) return plain(`replaces ${known!.name === name ? "" : `${known!.name}, `}${elsewhere}`)
  if (newForwards.length)
    return `adds ${counted(newForwards.length, isDeleted ? "deleted port forward" : "port forward")}`
  return known!.name === name ? "already in vault" : `in vault as ${plain(known!.name)}`
}

/** Says what is special about a host that the vault doesn't have. */
const noteOn = ({ isDeleted, leftOut }: FoundHost) =>
  plain(
    [isDeleted && "was deleted", leftOut.length && `without ${leftOut.join(", ")}`]
      .filter(Boolean)
      .join(", "),
  )

/** The hosts in a configuration, with a checkbox for each that can be imported. */
export function FoundHosts({ hosts, unticked, taken, toggle }: FoundHostsProps) {
  const [last, setLast] = useState("")
  const chosen = hosts.find(({ name }) => name === last)
  return (
    <>
      <div className="row titles" aria-hidden>
        <i />
        <span>Host</span>
        <span>Address</span>
        <span>Key</span>
        <span>Via</span>
        <span>Note</span>
      </div>
      <List
        id="found-hosts"
        label="Hosts"
        aside={!hosts.length}
        rows={hosts}
        keyOf={({ name }) => name}
        chosen={chosen?.name ?? null}
        choose={({ name }) => setLast(name)}
        isChecked={(host) => (isOpen(host) ? !unticked.has(host.name) : undefined)}
        actions={(host = hosts[0]) => [
          [
            host &&
              isOpen(host) && { label: "Select or deselect", keys: "Space", act: () => toggle(host.name) },
          ],
        ]}
      >
        {(host) => (
          <>
            <Tick host={host} ticked={!unticked.has(host.name)} toggle={toggle} />
            <span className="name" onMouseEnter={titleIfCut}>
              {plain(host.name)}
            </span>
            <code title={addressIn(host)}>{addressIn(host)}</code>
            <span title={plain(host.keys.join(", "))}>{plainName(keysIn(host))}</span>
            <span>{plain(wayIn(host))}</span>
            {host.known && !taken.has(host.name) ? (
              <span className={isOpen(host) ? "asks" : ""} title={inVault(host)}>
                {inVault(host)}
              </span>
            ) : (
              <span className="asks" title={noteOn(host)}>
                {noteOn(host)}
              </span>
            )}
          </>
        )}
      </List>
    </>
  )
}

interface TickProps {
  host: FoundHost
  ticked: boolean
  toggle: (name: string) => void
}

/** The keyboard stays in the list, where Space does the same. Its label becomes a part of the row's, since the web view
 *  doesn't tell screen readers about `aria-checked` of rows. */
function Tick({ host, ticked, toggle }: TickProps) {
  if (!isOpen(host)) return <State is="done" />
  return (
    <span className="tick" onClick={() => toggle(host.name)}>
      <input
        type="checkbox"
        tabIndex={-1}
        aria-label={ticked ? "selected" : "not selected"}
        checked={ticked}
        readOnly
      />
    </span>
  )
}

import { useMemo, useState } from "react"

import { type AgentsState, call } from "../backend"
import { List, RowButton } from "../ui/List"
import { State } from "../ui/State"
import { plain } from "../ui/text"
import { titleIfCut } from "../ui/titleIfCut"
import { useAction } from "../ui/useAction"
import { useHosts } from "../vault/hosts/store"
import { type SharedRow, type Target, sharedRows } from "./shares"
import { notShared, sayLevels } from "./words"

interface SharedListProps {
  state: AgentsState
  /** The id of the list that was last used. */
  inUse: string
  edit: (target: Target) => void
}

/** Lists the hosts and folders that agents may use, with what is allowed. */
export function SharedList({ state, inUse, edit }: SharedListProps) {
  const hosts = useHosts(({ hosts }) => hosts)
  const rows = useMemo(() => sharedRows(state, hosts), [state, hosts])
  const [last, setLast] = useState("")
  const chosen = rows.find(({ id }) => id === last) ?? (inUse === "shared" ? rows[0] : undefined)
  const { run, error } = useAction()

  const joined = rows.filter(({ isNew }) => isNew)
  const agree = (rows: SharedRow[]) =>
    run(() => call("agents_acknowledge_hosts", { hostIds: rows.map(({ id }) => id) }))
  return (
    <>
      <h2 className="list-title">Shared with all agents</h2>
      {error && <p role="alert">{error}</p>}
      <List
        id="shared"
        label="Shared"
        aside={inUse !== "shared"}
        rows={rows}
        keyOf={({ id }) => id}
        chosen={chosen?.id ?? null}
        choose={({ id }) => setLast(id)}
        open={edit}
        actions={(row) => [
          [
            row && { label: "Edit", keys: "Enter", act: () => edit(row) },
            row?.isNew && { label: "Confirm", act: () => agree([row]) },
            joined.length > 1 && {
              label: `Confirm all ${joined.length} hosts`,
              act: () => agree(joined),
            },
          ],
        ]}
        foot={
          !rows.length && (
            <p className="quiet none">Nothing shared yet. Agents can’t see any of your hosts.</p>
          )
        }
      >
        {(row) =>
          row.isNew ? (
            <Joined row={row} state={state} agree={() => agree([row])} />
          ) : (
            <Shared {...{ row, state }} />
          )
        }
      </List>
    </>
  )
}

function Shared({ row: { kind, id, name }, state }: { row: SharedRow; state: AgentsState }) {
  const share = kind === "host" ? state.hosts[id] : state.folders[id]
  const isBlocked = !share || ("blocked" in share && share.blocked)
  return (
    <>
      <span onMouseEnter={titleIfCut}>{plain(name)}</span>
      <span>{kind}</span>
      <span className="says" onMouseEnter={titleIfCut}>
        {isBlocked ? notShared : sayLevels(share)}
      </span>
    </>
  )
}

interface JoinedProps {
  row: SharedRow
  state: AgentsState
  agree: () => void
}

/** A host that is new in a shared folder, or has changed. Until the user confirms it, agents need approval for every
 *  command and have no access to its files. */
function Joined({ row: { id, name }, state, agree }: JoinedProps) {
  const folder = state.folders[state.resolved[id]?.folder ?? ""]
  const news = folder ? `new in ${plain(folder.label.name)}` : "changed since you shared it"
  return (
    <div className="joined">
      <State is="asks" />
      <span onMouseEnter={titleIfCut}>
        {plain(name)}, {news}: asks before every command, no files until you confirm
      </span>
      <RowButton onClick={agree}>Confirm</RowButton>
    </div>
  )
}

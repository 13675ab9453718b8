import { type AgentKey, type AgentsState, call } from "../backend"
import { List, RowButton } from "../ui/List"
import { ask } from "../ui/questions"
import { plain } from "../ui/text"
import { titleIfCut } from "../ui/titleIfCut"
import { useAction } from "../ui/useAction"
import { useCursor } from "../ui/useCursor"
import { useEveryMinute } from "../ui/useEveryMinute"
import { lossesOf } from "./settings"
import { updateFrom } from "./store"
import { sayUse } from "./words"

async function revoke({ id, name }: AgentKey, state: AgentsState) {
  const title = `Revoke the access key for ${plain(name, 60)}?`
  const text = ["The agent loses access to vostel.", lossesOf(state, id)].join(" ")
  if (await ask({ title, text, yes: "Revoke" })) await updateFrom(call("agents_revoke_key", { id }))
}

interface KeyListProps {
  state: AgentsState
  /** The id of the list that was last used. */
  inUse: string
  /** The id of the key that was last selected. */
  last: string
  choose: (id: string) => void
}

/** Lists the agents' access keys, with the time when each was last used. */
export function KeyList({ state, inUse, last, choose }: KeyListProps) {
  const { keys } = state
  const selected = useCursor(last, keys, ({ id }) => id)
  const chosen = selected ?? (inUse === "agent-keys" ? keys[0] : undefined)
  const { run, error } = useAction()
  useEveryMinute()
  return (
    <>
      <h2 className="list-title">Access keys</h2>
      {error && <p role="alert">{error}</p>}
      <List
        id="agent-keys"
        label="Access keys"
        aside={inUse !== "agent-keys"}
        rows={keys}
        keyOf={({ id }) => id}
        chosen={chosen?.id ?? null}
        choose={({ id }) => choose(id)}
        actions={(key) => [
          [key && { label: "Revoke", keys: "Delete", act: () => run(() => revoke(key, state)) }],
        ]}
        foot={!keys.length && <p className="quiet none">No access keys yet. Agents need one to connect.</p>}
      >
        {(key) => (
          <>
            <span onMouseEnter={titleIfCut}>{plain(key.name)}</span>
            <span className="says">{sayUse(key.lastUsedAt)}</span>
            <RowButton
              className="plain"
              aria-label={`Revoke ${plain(key.name)}`}
              onClick={() => run(() => revoke(key, state))}
            >
              Revoke
            </RowButton>
          </>
        )}
      </List>
    </>
  )
}

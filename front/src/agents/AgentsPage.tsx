import { useEffect, useState } from "react"

import { type CreatedKey, call } from "../backend"
import { useActions } from "../ui/actions"
import { ownsKeyboard } from "../ui/keyboard"
import { type PanelContent, PanelInputContext, pagePanel } from "../ui/pagePanel"
import { plain } from "../ui/text"
import { useAction } from "../ui/useAction"
import type { PageProps } from "../workspace/pages"
import { KeyList } from "./KeyList"
import { Log } from "./Log"
import { NewKey, ShownKey } from "./NewKey"
import { NewShare } from "./NewShare"
import { ShareEditor } from "./ShareEditor"
import { SharedList } from "./SharedList"
import { askForPort, setEnabled } from "./settings"
import { type Target, useWantedShare } from "./shares"
import { updateFrom, useAgents } from "./store"
import "./Agents.css"

/** Shows whether agents are turned on, beside the page's name in the navigation. */
export function AgentsState() {
  const state = useAgents(({ state }) => state)
  if (!state) return null
  if (state.listenError) return <small className="failed">failed</small>
  return <small>{state.enabled ? "on" : "off"}</small>
}

const panel = pagePanel<PanelContent>("AI agents")
const { open } = panel

/** Shows what AI agents may use, and what they did. */
export function AgentsPage({ userId }: PageProps) {
  const { state, error } = useAgents()
  const { shown, input, close } = panel.use()
  const [key, chooseKey] = useState("")
  // The list that was last used. It gets the focus back when a panel closes; until one is used, the switch does.
  const [inUse, setInUse] = useState("")
  const { run, ...failure } = useAction()
  // This also makes the back end try again to open the port.
  useEffect(() => void updateFrom(call("agents_get_state")).catch(() => {}), [])
  useEffect(() => {
    const { target } = useWantedShare.getState()
    useWantedShare.setState({ target: null })
    if (target) edit(target)
  }, [])

  const edit = (target: Target) =>
    open((close) => <ShareEditor key={target.id} target={target} close={close} />)
  const share = () => open((close) => <NewShare chosen={edit} close={close} />)
  const showKey = (created: CreatedKey) => {
    const { id, name } = created.key
    chooseKey(id)
    setInUse("agent-keys")
    const text = `The access key for ${plain(name, 60)} won’t be shown again.`
    const doubt = { title: "Hide access key?", text, yes: "Hide" }
    panel.show((close) => <ShownKey created={created} close={close} />, doubt)
  }
  const addKey = () => open((close) => <NewKey created={showKey} close={close} />)
  const actions = useActions(() => [
    [
      { label: "Share", act: share },
      { label: "New access key", act: addKey },
      state && { label: "Change port…", act: () => askForPort(state) },
    ],
  ])
  if (!state) return <div className="page">{error && <p role="alert">{error}</p>}</div>

  const problem = failure.error || state.listenError || error
  return (
    <div className="page" ref={actions}>
      <div className="agents">
        <header className="head">
          <label>
            <input
              type="checkbox"
              role="switch"
              checked={state.enabled}
              onChange={({ target }) => run(() => setEnabled(target.checked, state))}
              {...ownsKeyboard}
            />
            <b>Let AI agents use shared hosts</b>
          </label>
          <span className="quiet">{state.enabled ? "on" : "off"}</span>
          <p role="alert" title={problem}>
            {problem}
          </p>
          {problem && problem === state.listenError && (
            <button onClick={() => askForPort(state)}>Change port…</button>
          )}
          <div className="buttons">
            <button onClick={share}>Share</button>
            <button className="main" onClick={addKey}>
              New access key
            </button>
          </div>
        </header>
        {state.settingsLost && (
          <p role="alert" className="lost">
            Some settings for AI agents were damaged, so vostel turned agents off. Shared folders, hosts
            excluded from them or access keys may be missing. Check what is shared before you turn agents on
            again.
          </p>
        )}
        <div
          className="columns"
          onFocus={({ target }) => setInUse(target.closest("[role=listbox]")?.id ?? "")}
        >
          <div className="lists">
            <SharedList state={state} inUse={inUse} edit={edit} />
            <KeyList state={state} inUse={inUse} last={key} choose={chooseKey} />
          </div>
          {!shown && <Log state={state} inUse={inUse} userId={userId} show={open} />}
        </div>
      </div>
      <PanelInputContext key={input.key} value={input}>
        {shown?.(close)}
      </PanelInputContext>
    </div>
  )
}

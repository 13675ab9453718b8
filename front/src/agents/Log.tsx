import { type CSSProperties, useEffect, useMemo, useState } from "react"

import { type Activity, type AgentsState, type RemovedActivity, call } from "../backend"
import { giveKeyboard, ownsKeyboard } from "../ui/keyboard"
import { List } from "../ui/List"
import { Panel } from "../ui/Panel"
import type { PanelContent } from "../ui/pagePanel"
import { ask } from "../ui/questions"
import { counted, exactTime, plain, shortMoment } from "../ui/text"
import { Exactly } from "./ApprovalQuestion"
import { clockOrDay, explainOutcome, sayDeed, sayOutcome, toneOf } from "./words"

interface LogProps {
  state: AgentsState
  /** The id of the list that was last used. */
  inUse: string
  userId: string
  /** Shows a panel in place of the activity log. */
  show: (content: PanelContent) => unknown
}

interface Entry extends Activity {
  key: string
}

/** Newest first. The index is part of the key, as two entries may have the same time. */
const inOrder = (entries: Activity[]): Entry[] =>
  entries.map((entry, index) => ({ ...entry, key: `${entry.at}-${index}` })).reverse()

/** In pixels. Longer names are cut, to leave enough room for the action. */
const widest = 120

/** Returns the width of a column of names. It includes rows that aren't visible, so that scrolling doesn't change
 *  it. */
function widthOf(names: string[]): string {
  const context = document.createElement("canvas").getContext("2d")!
  context.font = getComputedStyle(document.documentElement).font
  const widths = [...new Set(names)].map((name) => context.measureText(plain(name)).width + 1)
  return `${Math.min(widest, Math.ceil(Math.max(0, ...widths)))}px`
}

/** Lists which agent did what, and when. */
export function Log({ state, inUse, userId, show }: LogProps) {
  const [entries, setEntries] = useState<Entry[] | null>(null)
  const [removed, setRemoved] = useState<RemovedActivity | null>(null)
  const [error, setError] = useState("")
  const [last, setLast] = useState("")
  useEffect(() => {
    let current = true
    const take = (entries: Activity[]) => current && setEntries(inOrder(entries))
    call("agents_list_activity").then(take, (reason) => current && setError(String(reason)))
    call("agents.removed_activity").then(
      (removed) => current && setRemoved(removed),
      () => {}, // for the same reason
    )
    return () => void (current = false)
  }, [state])

  const columns = useMemo(
    () => ({
      "--agent": widthOf((entries ?? []).map(({ agentName }) => agentName)),
      "--host": widthOf((entries ?? []).map(({ hostName }) => hostName)),
    }),
    [entries],
  )
  const chosen =
    entries?.find(({ key }) => key === last) ?? (inUse === "agents-log" ? entries?.[0] : undefined)
  const open = (entry: Entry) => show((close) => <Whole key={entry.key} entry={entry} close={close} />)
  const clear = async () => {
    const sure = await ask({
      title: "Clear activity?",
      text: "The record of what agents did will be deleted.",
      yes: "Clear",
    })
    if (sure)
      await call("agents_clear_activity", { expectedUserId: userId }).catch((reason) =>
        setError(String(reason)),
      )
  }
  return (
    <section className="log" style={columns as CSSProperties}>
      <h2 className="list-title">Activity</h2>
      {error && <p role="alert">{error}</p>}
      <List
        id="agents-log"
        label="Activity"
        aside={inUse !== "agents-log"}
        rowHeight={24}
        rows={entries ?? []}
        keyOf={({ key }) => key}
        chosen={chosen?.key ?? null}
        choose={({ key }) => setLast(key)}
        open={open}
        actions={(entry) => [
          [
            entry && { label: "Show details", keys: "Enter", act: () => open(entry) },
            !!entries?.length && { label: "Clear activity", act: clear },
          ],
        ]}
        foot={
          <>
            {entries?.length === 0 && <p className="quiet none">No activity yet</p>}
            {removed && (
              <p className="quiet none">
                {counted(removed.count, "older entry was", "older entries were")} removed, the latest from{" "}
                {shortMoment(removed.until)}.
              </p>
            )}
          </>
        }
      >
        {(entry) => (
          <>
            <time>{clockOrDay(entry.at)}</time>
            <span className="who">{plain(entry.agentName)}</span>
            <span>{plain(entry.hostName)}</span>
            <code>{plain(sayDeed(entry))}</code>
            <span className={`at-end ${toneOf(entry)}`}>{sayOutcome(entry)}</span>
          </>
        )}
      </List>
    </section>
  )
}

/** Shows all details of an entry. */
function Whole({ entry, close }: { entry: Entry; close: () => void }) {
  const { at, agentName, hostName, message, truncated } = entry
  useEffect(giveKeyboard, [])
  return (
    <Panel
      title={`${plain(agentName, 60)} on ${plain(hostName, 60)}`}
      close={close}
      main={{ label: "Done", act: close }}
      canCancel={false}
    >
      <div className="deed" tabIndex={0} {...ownsKeyboard}>
        <Exactly text={sayDeed(entry)} anyLanguage />
      </div>
      {truncated && <p className="quiet">The rest wasn’t recorded.</p>}
      <dl className="facts">
        <dt>Time</dt>
        <dd>{exactTime(at)}</dd>
        <dt>Result</dt>
        <dd className={toneOf(entry)}>{explainOutcome(entry)}</dd>
        {message && (
          <>
            <dt />
            <dd>{plain(message, 500)}</dd>
          </>
        )}
      </dl>
    </Panel>
  )
}

import type { SessionTab } from "../../backend"
import { type StateName, State } from "../../ui/State"
import { clock, moment, plain } from "../../ui/text"
import { isRoot } from "../../workspace/workspace"
import { type Trouble, connect, editAsRoot, editorOn, loadAgain, saveAsRoot } from "./editors"
import type { TextFile } from "./textFile"

interface NewsProps {
  tab: SessionTab
  file: TextFile
  trouble: Trouble | null
}

interface Sentence {
  state?: StateName
  text: string
}

/** "at 14:07", "on March 4 at 14:07" */
function when(seconds: number) {
  const text = moment(seconds * 1000)
  return text.startsWith("today") ? `at ${clock(seconds * 1000)}` : text.replace(/^(?=[A-Z])/, "on ")
}

function sentenceOf(
  { status }: SessionTab,
  { place, locked }: TextFile,
  trouble: Trouble | null,
): Sentence | null {
  const where = plain(place)
  if (trouble?.what === "failed") return { state: "failed", text: trouble.why }
  if (status !== "connected")
    return { state: "lost", text: `Disconnected from ${where}. Your text is still here.` }
  if (trouble?.what === "gone") return { state: "asks", text: `This file no longer exists on ${where}.` }
  if (trouble) {
    const { modified } = trouble.now
    return {
      state: "asks",
      text: `Changed on ${where}${modified ? ` ${when(modified)}` : ""} after you opened it.`,
    }
  }
  return locked ? { text: locked } : null
}

/** Shows the state of a file above its text, with a button for what helps. */
export function News({ tab, file, trouble }: NewsProps) {
  const sentence = sentenceOf(tab, file, trouble)
  if (!sentence) return <p className="news" />
  const { state, text } = sentence
  const kind = trouble?.what === "failed" ? trouble.kind : undefined
  const isDenied =
    tab.metadata.remotePath !== null &&
    (kind === "wrongPassword" || (kind === "noPermission" && !isRoot(tab)))
  return (
    <>
      <p className={`news ${state ?? "quiet"}`} role={state && "status"}>
        {state && <State is={state} />}
        <span title={plain(text, 1000)}>{plain(text, 1000)}</span>
      </p>
      {tab.status !== "connected" ? (
        <button tabIndex={-1} onClick={() => connect(tab.id)}>
          Reconnect
        </button>
      ) : isDenied && editorOn(tab.id).loaded ? (
        <button tabIndex={-1} onClick={() => saveAsRoot(tab.id)}>
          Save as root
        </button>
      ) : isDenied ? (
        <button tabIndex={-1} onClick={() => editAsRoot(tab.id)}>
          Edit as root
        </button>
      ) : (
        trouble &&
        (trouble.what !== "failed" || !editorOn(tab.id).loaded) && (
          <button tabIndex={-1} onClick={() => loadAgain(tab.id)}>
            Reload
          </button>
        )
      )}
    </>
  )
}

import { memo, useLayoutEffect, useMemo, useRef, useState } from "react"

import { type Approval, call } from "../backend"
import { Secret } from "../ui/Form"
import { Question } from "../ui/Question"
import { clock, counted, plain, sizeText } from "../ui/text"
import { countForeign, countHidden, drawable, partsOf, reachesHistory } from "./hiddenCharacters"
import { answering, dismiss, useShownApproval } from "./shownApproval"
import { TabOfTerminal } from "./TabOfTerminal"
import { sayDeed, whyAsked } from "./words"

const wants = {
  command: { title: "wants to run a command on", yes: "Allow once" },
  terminalInput: { title: "wants to type in a terminal on", yes: "Allow once" },
  writeFile: { title: "wants to write a file on", yes: "Allow once" },
  sudoPassword: { title: "needs the sudo password for", yes: "Use password" },
  hostKey: { title: "wants to use files as root on", yes: "Trust host key" },
}

export const titleOf = ({ agentName, kind, hostName }: Approval) =>
  `${plain(agentName, 60)} ${wants[kind].title} ${plain(hostName, 60)}`

interface ApprovalQuestionProps {
  approval: Approval
  /** Whether the request has ended without an answer. It can still be read then. */
  isOver: boolean
}

/** Asks the user whether an agent may do something. */
export function ApprovalQuestion({ approval, isOver }: ApprovalQuestionProps) {
  const { id, kind, rule } = approval
  const { yes } = wants[kind]
  const [password, setPassword] = useState("")
  const isRead = useRef({ detail: false, content: !approval.preview })
  const title = titleOf(approval)
  const allow = (send: () => Promise<unknown>) => () => {
    if (!isRead.current.detail || !isRead.current.content) throw "Scroll to the end of the text first."
    return answering([id], send)
  }
  const answer = (answer: "once" | "always" | "deny") => () => call("agents_answer_approval", { id, answer })
  const deny = { label: "Deny", act: () => answering([id], answer("deny")) }
  const asksForPassword = kind === "sudoPassword"
  const subject = (
    <>
      <Exactly
        text={asksForPassword ? sayDeed({ ...approval, kind: approval.action! }) : approval.detail}
        {...(approval.keys && { keys: approval.keys })}
        before={approval.before}
        after={approval.after}
        read={() => (isRead.current.detail = true)}
      />
      {approval.noPrompt && (
        <p className="doubt">If no program reads this input, the shell will run it as a command.</p>
      )}
      {kind === "hostKey" && (
        <p>
          sudo requires your password there, but this host’s key hasn’t been verified on this computer.
          Compare the fingerprint before you continue: your password is sent to whoever holds this key.
        </p>
      )}
      {kind === "writeFile" && <Content approval={approval} read={() => (isRead.current.content = true)} />}
      {asksForPassword && <Stake approval={approval} />}
      <Facts approval={approval} isOver={isOver} />
    </>
  )
  if (isOver)
    return (
      <Question
        title={title}
        state="stopped"
        cameByItself
        main={{ label: "Dismiss", act: () => dismiss(approval) }}
      >
        {subject}
      </Question>
    )
  return (
    <Question
      title={title}
      state="asks"
      cameByItself
      main={
        asksForPassword
          ? { label: yes, act: allow(() => call("agents_answer_password", { id, password })) }
          : deny
      }
      others={
        asksForPassword
          ? [deny]
          : [
              rule ? { label: "Always allow", act: allow(answer("always")) } : null,
              { label: yes, act: allow(answer("once")) },
            ]
      }
    >
      {subject}
      {asksForPassword && (
        <Secret
          label="Password"
          placeholder={plain(`For ${approval.username} on ${approval.hostName}`, 60)}
          value={password}
          change={setPassword}
        />
      )}
    </Question>
  )
}

/** Says what the user risks with sudo's password. */
function Stake({ approval: { hostName, wrongPassword } }: { approval: Approval }) {
  return (
    <>
      {wrongPassword && <p role="alert">sudo rejected that password.</p>}
      <p>
        The password opens all of root’s files on {plain(hostName, 60)} to every agent that may use files
        there as root.
      </p>
      <p className="doubt">
        Any program that runs under your account on this host could have replaced sudo to capture the
        password.
      </p>
    </>
  )
}

/** Shows the text that would be written, as far as it can be displayed. */
function Content({ approval: { preview, size = 0 }, read }: { approval: Approval; read: () => void }) {
  if (!size) return null
  if (preview === undefined)
    return <p className="doubt">The new content isn’t text, so it can’t be shown here.</p>
  return (
    <>
      <Exactly text={preview} anyLanguage read={read} />
      {preview.endsWith("…") && (
        <p className="doubt">Only the beginning of the new content is shown, not all {sizeText(size)}.</p>
      )}
    </>
  )
}

/** The height of four lines, in pixels. If there isn't even room for them, the question scrolls. */
const fewLines = 98

interface ExactlyProps {
  text: string
  /** Whether only letters within Latin words are marked, not all that may look like Latin ones. */
  anyLanguage?: boolean
  /** The positions of the signs of keys. */
  keys?: number[]
  /** What the terminal's line shows before and after the text. */
  before?: string | undefined
  after?: string | undefined
  /** Called once the end of the text has been visible. The text then takes all the room that there is. */
  read?: () => void
}

/** Text from an agent, with every character visible and in its original order, also in scripts that are read from right
 *  to left. */
export const Exactly = memo(
  ({ text, anyLanguage = false, keys, before = "", after = "", read }: ExactlyProps) => {
    const box = useRef<HTMLPreElement>(null)
    const end = useRef<HTMLElement>(null)
    const [isLong, setLong] = useState(false)
    useLayoutEffect(() => {
      const element = box.current!
      if (read) element.style.minHeight = `${Math.min(fewLines, element.scrollHeight + 2)}px`
      const measure = () => setLong(element.scrollHeight > element.clientHeight + 1)
      measure()
      const resized = new ResizeObserver(measure)
      resized.observe(element)
      const seen = new IntersectionObserver(([news]) => news!.isIntersecting && read?.(), { threshold: 0.5 })
      if (end.current) seen.observe(end.current)
      return () => {
        resized.disconnect()
        seen.disconnect()
      }
    }, [text])
    const parts = useMemo(() => partsOf(text, anyLanguage, keys), [text])
    const hidden = countHidden(parts)
    const foreign = countForeign(parts)
    const pressed = parts.flatMap(({ text, is }) => (is === "key" && text !== "⏎" ? text : []))
    return (
      <>
        <pre className={`exactly ${read ? "whole" : ""}`} ref={box} {...(isLong && read && { tabIndex: 0 })}>
          {before}
          <span className={before && "typed"}>
            {drawable(parts).map(({ text, is }, index) => {
              if (is === "plain") return text
              return is === "key" ? <kbd key={index}>{text}</kbd> : <mark key={index}>{text}</mark>
            })}
          </span>
          {after}
          {read && <i ref={end} />}
        </pre>
        {hidden > 0 && (
          <p className="doubt">Contains {counted(hidden, "invisible character")}, highlighted above.</p>
        )}
        {foreign > 0 && (
          <p className="doubt">
            Contains {counted(foreign, "character")} that may look like others, highlighted above.
          </p>
        )}
        {pressed.length > 0 && (
          <p className="doubt">
            Contains {counted(pressed.length, "control key")}: {[...new Set(pressed)].join(" ")}
          </p>
        )}
        {keys && (reachesHistory(parts) || reachesHistory(parts, before)) && (
          <p className="doubt">This can run an earlier command that isn’t shown here.</p>
        )}
        {isLong && (
          <p className="doubt">
            Scroll to see all {counted([...before, ...text, ...after].length, "character")}.
          </p>
        )}
      </>
    )
  },
  (before, now) => before.text === now.text,
)

function Facts({ approval, isOver }: ApprovalQuestionProps) {
  const state = useShownApproval(({ state }) => state)!
  const { hostId, hostName, kind, terminalId, asRoot, username } = approval
  // From a terminal, the user may have gone on to another host or account. Its prompt may tell.
  const isKnown = kind !== "terminalInput"
  const { expiresAt, rule, size, append } = approval
  const share = state.resolved[hostId]
  const user = plain(username ?? share?.label.username ?? "", 60)
  const shared = share?.folder ? state.folders[share.folder]?.label.name : undefined
  return (
    <dl>
      {share && isKnown && (
        <>
          <dt>Address</dt>
          <dd className="mono">
            {plain(share.label.hostname)}:{share.label.port}
          </dd>
        </>
      )}
      {terminalId && !isOver && <TabOfTerminal terminalId={terminalId} />}
      {size !== undefined && (
        <>
          <dt>Size</dt>
          <dd>
            {sizeText(size)}, {append ? "appended to the file" : "replaces any existing content"}
          </dd>
        </>
      )}
      {isKnown && (
        <>
          <dt>User</dt>
          <dd>{asRoot ? `root${user && `, via ${user}`}` : user || "the host’s user"}</dd>
        </>
      )}
      {kind !== "sudoPassword" && (
        <>
          <dt>Reason</dt>
          <dd>{whyAsked(approval, state)}</dd>
        </>
      )}
      {rule && (
        <>
          <dt>“Always allow” adds</dt>
          <dd>
            <code>{rule}</code> on {shared ? `every host in ${plain(shared)}` : plain(hostName)}
          </dd>
        </>
      )}
      <dt>{isOver ? "Result" : "Expires"}</dt>
      {isOver ? (
        <dd className="over" role="alert">
          withdrawn
        </dd>
      ) : (
        <dd>{clock(expiresAt)} unless you answer</dd>
      )}
    </dl>
  )
}

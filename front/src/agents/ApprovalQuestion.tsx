import { memo, useLayoutEffect, useRef, useState } from "react"

import { type Approval, call } from "../backend"
import { Secret } from "../ui/Form"
import { Question } from "../ui/Question"
import { clock, counted, plain, sizeText } from "../ui/text"
import { countForeign, countHidden, parts } from "./hiddenCharacters"
import { useAgents } from "./store"
import { TabOfTerminal } from "./TabOfTerminal"
import { sayDeed, whyAsked } from "./words"

const wants = {
  command: { title: "wants to run a command on", yes: "Allow once" },
  terminalInput: { title: "wants to type in a terminal on", yes: "Allow once" },
  writeFile: { title: "wants to write a file on", yes: "Allow once" },
  sudoPassword: { title: "needs the sudo password for", yes: "Use password" },
}

export const titleOf = ({ agentName, kind, hostName }: Approval) =>
  `${plain(agentName, 60)} ${wants[kind].title} ${plain(hostName, 60)}`

/** Asks the user whether an agent may do something. */
export function ApprovalQuestion({ approval }: { approval: Approval }) {
  const { id, hostName, kind, rule } = approval
  const { yes } = wants[kind]
  const [password, setPassword] = useState("")
  const answer = (answer: "once" | "always" | "deny") => () => call("agents_answer_approval", { id, answer })
  const deny = { label: "Deny", act: answer("deny") }
  const asksForPassword = kind === "sudoPassword"
  return (
    <Question
      title={titleOf(approval)}
      state="asks"
      cameByItself
      main={
        asksForPassword ? { label: yes, act: () => call("agents_answer_password", { id, password }) } : deny
      }
      others={
        asksForPassword
          ? [deny]
          : [
              rule ? { label: "Always allow", act: answer("always") } : null,
              { label: yes, act: answer("once") },
            ]
      }
    >
      <Exactly text={asksForPassword ? sayDeed({ ...approval, kind: approval.action! }) : approval.detail} />
      {kind === "writeFile" && <Content approval={approval} />}
      {approval.wrongPassword && <p role="alert">sudo rejected that password.</p>}
      {approval.anyCommand && (
        <p className="doubt">
          This agent can run any command on this host, so it could have replaced sudo to capture your
          password.
        </p>
      )}
      <Facts approval={approval} />
      {asksForPassword && (
        <Secret
          label="Password"
          placeholder={plain(`For ${approval.username} on ${hostName}`, 60)}
          value={password}
          change={setPassword}
        />
      )}
    </Question>
  )
}

/** Shows the text that would be written, as far as it can be displayed. */
function Content({ approval: { preview, size = 0 } }: { approval: Approval }) {
  if (!size) return null
  if (preview === undefined)
    return <p className="doubt">The new content isn’t text, so it can’t be shown here.</p>
  return (
    <>
      <Exactly text={preview} />
      {preview.endsWith("…") && <p className="doubt">Only the beginning of the new content is shown.</p>}
    </>
  )
}

/** Text from an agent, with every character visible and in its original order, also in scripts that are read from right
 *  to left. */
export const Exactly = memo(({ text }: { text: string }) => {
  const box = useRef<HTMLPreElement>(null)
  const [isLong, setLong] = useState(false)
  useLayoutEffect(() => setLong(box.current!.scrollHeight > box.current!.clientHeight + 1), [text])
  const hidden = countHidden(text)
  const foreign = countForeign(text)
  return (
    <>
      <pre className="exactly" ref={box}>
        {parts(text).map((part, index) => (index % 2 ? <mark key={index}>{part}</mark> : part))}
      </pre>
      {hidden > 0 && (
        <p className="doubt">Contains {counted(hidden, "invisible character")}, highlighted above.</p>
      )}
      {foreign > 0 && (
        <p className="doubt">
          Contains {counted(foreign, "letter")} from another alphabet within a word, highlighted above.
        </p>
      )}
      {isLong && <p className="doubt">Scroll to see all {counted([...text].length, "character")}.</p>}
    </>
  )
})

function Facts({ approval }: { approval: Approval }) {
  const state = useAgents(({ state }) => state)!
  const { hostId, hostName, kind, terminalId, asRoot, username, anyCommand } = approval
  const { expiresAt, rule, size, append } = approval
  const share = state.resolved[hostId]
  const user = plain(username ?? share?.label.username ?? "", 60)
  const shared = share?.folder ? state.folders[share.folder]?.label.name : undefined
  return (
    <dl>
      {terminalId && <TabOfTerminal terminalId={terminalId} />}
      {size !== undefined && (
        <>
          <dt>Size</dt>
          <dd>
            {sizeText(size)}, {append ? "appended to the file" : "replaces any existing content"}
          </dd>
        </>
      )}
      <dt>User</dt>
      <dd>{asRoot ? `root${user && `, via ${user}`}` : user || "the host’s user"}</dd>
      <dt>{kind === "sudoPassword" ? "Used by" : "Reason"}</dt>
      <dd>
        {kind === "sudoPassword"
          ? `sudo on ${plain(hostName, 60)}${anyCommand ? "" : "; the agent never sees it"}`
          : whyAsked(approval, state)}
      </dd>
      {rule && (
        <>
          <dt>“Always allow” adds</dt>
          <dd>
            <code>{rule}</code> on {shared ? `every host in ${plain(shared)}` : plain(hostName)}
          </dd>
        </>
      )}
      <dt>Expires</dt>
      <dd>{clock(expiresAt)} unless you answer</dd>
    </dl>
  )
}

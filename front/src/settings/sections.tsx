import { useEffect, useState } from "react"

import { type SessionLogFolder, call } from "../backend"
import { Check, Choice, Group } from "../ui/Form"
import { type PaletteName, type Theme, palettes } from "../ui/palettes"
import { chooseTheme, currentTheme } from "../ui/theme"
import { useAction } from "../ui/useAction"
import { setScreenReader, useScreenReader } from "../ui/screenReader"
import { Line, Path } from "../ui/Line"
import type { SectionProps } from "../workspace/pages"
import { useWorkspace } from "../workspace/workspace"
import { type Settings, changeSettings, useSettings } from "./store"

const titled = (name: string) =>
  name.replace(/(^|-)(.)/g, (_, dash: string, letter: string) => (dash && " ") + letter.toUpperCase())

const themes = {
  ...(Object.fromEntries(Object.keys(palettes).map((name) => [name, titled(name)])) as Record<
    PaletteName,
    string
  >),
  system: "Match system",
} satisfies Record<Theme, string>

const hostKeyPolicies = {
  password: "Ask before sending a password",
  always: "Always ask",
  refuse: "Refuse unknown keys",
} satisfies Record<Settings["sshHostKeyPolicy"], string>

const keepalives = {
  off: "Off",
  "15s": "Every 15 seconds",
  "30s": "Every 30 seconds",
  "60s": "Every minute",
} satisfies Record<Settings["sshKeepalive"], string>

export function Appearance() {
  const [theme, setTheme] = useState(currentTheme)
  const choose = (theme: Theme) => {
    chooseTheme(theme)
    setTheme(theme)
  }
  return (
    <section>
      <h2>Appearance</h2>
      <Choice label="Theme" value={theme} options={themes} choose={choose} />
    </section>
  )
}

export function Ssh() {
  const { sshHostKeyPolicy, sshKeepalive } = useSettings()
  const { run, error } = useAction()
  const change = (settings: Partial<Settings>) => run(() => changeSettings(settings))
  return (
    <section>
      <h2>SSH</h2>
      <Choice
        label="New host keys"
        value={sshHostKeyPolicy}
        options={hostKeyPolicies}
        choose={(sshHostKeyPolicy) => change({ sshHostKeyPolicy })}
      />
      <Choice
        label="Keep-alive"
        value={sshKeepalive}
        options={keepalives}
        choose={(sshKeepalive) => change({ sshKeepalive })}
      />
      {error && <p role="alert">{error}</p>}
    </section>
  )
}

export function Logs({ userId }: SectionProps) {
  const { sessionLogsByUser } = useSettings()
  const [folder, setFolder] = useState<SessionLogFolder | null>(null)
  const { value: screenReader } = useScreenReader()
  const { run, errorAt } = useAction()
  const askFor = (folder: () => Promise<SessionLogFolder | null>) =>
    run(async () => {
      const answer = await folder()
      if (answer) setFolder(answer)
    }, "folder")
  useEffect(() => {
    askFor(() => call("session_log_folder"))
  }, [])
  const isOn = sessionLogsByUser[userId] ?? false
  const [written, setWritten] = useState(NaN) // not known yet
  const open = useWorkspace(
    ({ tabs }) =>
      Object.values(tabs).filter(({ type, status }) => type === "ssh" && status === "connected").length,
  )
  useEffect(() => {
    call("ssh_session_logs").then((logs) => setWritten(logs.filter(({ state }) => state === "on").length))
  }, [isOn, open])

  return (
    <section>
      <h2>Terminal</h2>
      <Group label="Session logs" error={errorAt("logs")}>
        <Check
          label="Save terminal output to files"
          checked={isOn}
          change={(on) =>
            run(() => changeSettings({ sessionLogsByUser: { ...sessionLogsByUser, [userId]: on } }), "logs")
          }
        />
        {!isOn && written > 0 && <small>Open terminals are still logged until they close.</small>}
        {isOn && written < open && <small>Open terminals aren’t logged until they reconnect.</small>}
      </Group>
      <Line
        label="Log folder"
        buttons={
          <>
            <button onClick={() => run(() => call("session_log_open_folder"), "folder")}>Open</button>
            {folder?.custom && (
              <button onClick={() => askFor(() => call("session_log_reset_folder"))}>Use default</button>
            )}
            <button onClick={() => askFor(() => call("session_log_choose_folder"))}>Choose…</button>
          </>
        }
        note={folder && !folder.private && "Other users of this computer may be able to read these logs."}
        error={errorAt("folder")}
      >
        <Path path={folder?.path ?? ""} />
      </Line>
      <Group label="Accessibility">
        <Check label="Support screen readers" checked={screenReader} change={setScreenReader} />
      </Group>
    </section>
  )
}

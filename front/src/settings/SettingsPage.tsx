import { useEffect, useState } from "react"

import { type LogFolder, call } from "../backend"
import { type PaletteName, type Theme, palettes } from "../ui/palettes"
import { chooseTheme, currentTheme } from "../ui/theme"
import { About } from "../ui/About"
import { Field, Group } from "../ui/Form"
import { useAction } from "../ui/useAction"
import { VaultSettings } from "./VaultSettings"
import { type Settings, changeSettings, useSettings } from "./store"
import "./Settings.css"

const themes: Record<Theme, string> = {
  ...(Object.fromEntries(Object.keys(palettes).map((name) => [name, titled(name)])) as Record<
    PaletteName,
    string
  >),
  system: "As the desktop",
}

const hostKeyPolicies = {
  password: "Ask before a password is sent",
  always: "Always ask",
  refuse: "Refuse unknown keys",
} satisfies Record<Settings["sshHostKeyPolicy"], string>

const keepalives = {
  off: "Off",
  "15s": "Every 15 seconds",
  "30s": "Every 30 seconds",
  "60s": "Every minute",
} satisfies Record<Settings["sshKeepalive"], string>

export function SettingsPage({ userId }: { userId: string }) {
  const { sshHostKeyPolicy, sshKeepalive, sessionLogsByUser } = useSettings()
  const [theme, setTheme] = useState(currentTheme)
  const change = useAction(changeSettings)

  return (
    <main className="settings">
      <section>
        <h2>Look</h2>
        <Choice
          label="Theme"
          value={theme}
          options={themes}
          choose={(theme) => {
            chooseTheme(theme)
            setTheme(theme)
          }}
        />

        <h2>SSH</h2>
        <Choice
          label="New host keys"
          value={sshHostKeyPolicy}
          options={hostKeyPolicies}
          choose={(sshHostKeyPolicy) => change.run({ sshHostKeyPolicy })}
        />
        <Choice
          label="Keep-alive"
          value={sshKeepalive}
          options={keepalives}
          choose={(sshKeepalive) => change.run({ sshKeepalive })}
        />

        <h2>Session logs</h2>
        <Group label="Terminals">
          <label className="check">
            <input
              type="checkbox"
              checked={sessionLogsByUser[userId] ?? false}
              onChange={(event) =>
                change.run({ sessionLogsByUser: { ...sessionLogsByUser, [userId]: event.target.checked } })
              }
            />
            Write what they show into files
          </label>
        </Group>
        <LogFolderField />
        {change.error && <p role="alert">{change.error}</p>}

        <VaultSettings userId={userId} />

        <h2>About vostel</h2>
        <About />
      </section>
    </main>
  )
}

function titled(name: string): string {
  return name.replace(/(^|-)(.)/g, (_, dash, letter) => (dash && " ") + letter.toUpperCase())
}

interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  options: Record<Value, string>
  choose: (value: Value) => void
}

function Choice<Value extends string>({ label, value, options, choose }: ChoiceProps<Value>) {
  return (
    <Field label={label}>
      <select value={value} onChange={(event) => choose(event.target.value as Value)}>
        {Object.entries<string>(options).map(([value, text]) => (
          <option key={value} value={value}>
            {text}
          </option>
        ))}
      </select>
    </Field>
  )
}

function LogFolderField() {
  const [folder, setFolder] = useState<LogFolder | null>(null)
  const { run, error } = useAction(async (ask: () => Promise<LogFolder | null>) => {
    const answer = await ask()
    if (answer) setFolder(answer)
  })
  const open = useAction(() => call("session_log_open_folder"))
  useEffect(() => void run(() => call("session_log_folder")), [])

  return (
    <Group label="Folder">
      <code>{folder?.path}</code>
      {folder && !folder.private && <small>Other users of this computer may be able to read it.</small>}
      <div className="form-actions">
        <button onClick={() => open.run()}>Open</button>
        <button onClick={() => run(() => call("session_log_choose_folder"))}>Choose …</button>
        {folder?.custom && <button onClick={() => run(() => call("session_log_reset_folder"))}>Reset</button>}
      </div>
      {(error || open.error) && <p role="alert">{error || open.error}</p>}
    </Group>
  )
}

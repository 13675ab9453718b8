import { useEffect, useState } from "react"

import { type LocalVault, call } from "../backend"
import { Check, Field, Group } from "../ui/Form"
import { Panel } from "../ui/Panel"
import { useAction } from "../ui/useAction"
import { RecoveryWords } from "../start/RecoveryWords"
import { vaultName } from "../start/Unlock"
import { refreshVaults, useVault } from "../start/store"
import type { SectionProps } from "./SettingsPage"

export function VaultSettings({ userId, openPanel }: SectionProps) {
  const vault = useVault(({ vaults }) => vaults.find((vault) => vault.userId === userId))
  if (!vault) return null
  const { hasPassword, recoveryConfirmed } = vault
  const panel = { vault, close: () => openPanel(null) }
  return (
    <section>
      <h2>Vault</h2>
      <Line
        label="Name"
        state={vaultName(vault)}
        button="Rename …"
        act={() => openPanel(<Name {...panel} />)}
      />
      {hasPassword && <OpensItself userId={userId} />}
      <Line
        label="Password"
        state={hasPassword ? "Set" : "None"}
        button={hasPassword ? "Change …" : "Set …"}
        act={() => openPanel(<Password {...panel} />)}
      />
      <Line
        label="Recovery words"
        state={recoveryConfirmed ? "Kept" : "Not kept yet"}
        button="Make new ones …"
        act={() => openPanel(<Words {...panel} />)}
      />
    </section>
  )
}

interface LineProps {
  label: string
  state: string
  button: string
  act: () => void
}

const Line = ({ label, state, button, act }: LineProps) => (
  <Group label={label}>
    <div className="line">
      <span>{state}</span>
      <button onClick={act}>{button}</button>
    </div>
  </Group>
)

/** Whether the vault opens at the next start without its password. */
function OpensItself({ userId }: { userId: string }) {
  const [on, setOn] = useState(false)
  const { run, error } = useAction()
  useEffect(() => {
    run(async () => setOn((await call("cache_load_remembered_session", { userId })) !== null))
  }, [userId])

  const change = async (wanted: boolean) => {
    if (wanted) {
      const session = await call("sek_store_session", { userId })
      await call("cache_store_remembered_session", { ...session, userId, createdAt: Date.now() })
    } else {
      await call("sek_disable_auto_unlock", { userId })
      await call("cache_delete_remembered_session", { userId })
    }
    setOn(wanted)
  }
  return (
    <Group label="At the start">
      <Check
        label="Open without the password on this computer"
        checked={on}
        change={(wanted) => run(() => change(wanted))}
      />
      {error && <p role="alert">{error}</p>}
    </Group>
  )
}

interface PanelProps {
  vault: LocalVault
  close: () => void
}

function Name({ vault: { userId, displayName }, close }: PanelProps) {
  const [name, setName] = useState(displayName ?? "")
  const rename = async () => {
    await call("km_local_vault_rename", { userId, displayName: name.trim() || null })
    await refreshVaults()
    close()
  }
  return (
    <Panel title="Name of the vault" close={close} main={{ label: "Rename", act: rename }}>
      <Field label="Name">
        <input autoFocus value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
    </Panel>
  )
}

function Password({ vault: { userId, hasPassword }, close }: PanelProps) {
  const [passwords, setPasswords] = useState({ current: "", next: "", again: "" })
  const { current, next, again } = passwords
  const field = (name: keyof typeof passwords, label: string, first: boolean) => (
    <Field label={label}>
      <input
        type="password"
        autoFocus={first}
        value={passwords[name]}
        onChange={(event) => setPasswords({ ...passwords, [name]: event.target.value })}
      />
    </Field>
  )
  const change = async () => {
    if (next !== again) throw "The two passwords differ."
    const input = { userId, currentPassword: current, newPassword: next }
    await call("km_local_vault_change_password", { input })
    await refreshVaults()
    close()
  }
  return (
    <Panel title="Password of the vault" close={close} main={{ label: "Change", act: change }}>
      {hasPassword && field("current", "Old password", true)}
      {field("next", "New password", !hasPassword)}
      {field("again", "Once more", false)}
      <small>Without a password, whoever uses your account on this computer can open the vault.</small>
    </Panel>
  )
}

/** New recovery words, in place of the old ones. */
function Words({ vault: { userId, hasPassword }, close }: PanelProps) {
  const [password, setPassword] = useState("")
  const [words, setWords] = useState("")

  const done = async (kept: boolean) => {
    if (kept) await call("km_local_vault_confirm_recovery", { userId })
    await refreshVaults()
    close()
  }
  if (words)
    return (
      <div className="panel on-top words">
        <RecoveryWords words={words} done={done} />
      </div>
    )
  const make = async () => {
    setWords(await call("km_local_vault_new_recovery_key", { userId, password }))
    setPassword("")
  }
  return (
    <Panel title="New recovery words" close={close} main={{ label: "Make them", act: make }}>
      <p className="quiet">The old ones won’t open the vault any more.</p>
      {hasPassword && (
        <Field label="Password">
          <input
            type="password"
            autoFocus
            value={password}
            onChange={(event) => setPassword(event.target.value)}
          />
        </Field>
      )}
    </Panel>
  )
}

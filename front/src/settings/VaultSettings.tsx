import { type ComponentType, useEffect, useState } from "react"

import { type LocalVault, call } from "../backend"
import { Check, Group, NameOf, Secret } from "../ui/Form"
import { NewPasswordFields, requiredPassword, useNewPassword } from "../ui/NewPassword"
import { Panel } from "../ui/Panel"
import { useAction } from "../ui/useAction"
import { Line } from "../ui/Line"
import { KeyringWait } from "../start/KeyringWait"
import { provingVault, refreshVaults, useVaultOf, vaultName } from "../start/store"
import type { SectionProps } from "../workspace/pages"
import { showRecoveryKey } from "./newRecoveryKey"

export function VaultSettings({ userId, openPanel }: SectionProps) {
  const vault = useVaultOf(userId)
  if (!vault) return null
  const { hasPassword, recoveryConfirmed } = vault
  const open = (Content: ComponentType<PanelProps>) => () =>
    openPanel((close) => <Content vault={vault} close={close} />)
  return (
    <section>
      <h2>Vault</h2>
      <Line label="Name" buttons={<button onClick={open(Name)}>Rename…</button>}>
        {vaultName(vault)}
      </Line>
      {hasPassword && <OpensItself vault={vault} />}
      <Line
        label="Password"
        buttons={<button onClick={open(Password)}>{hasPassword ? "Change…" : "Set…"}</button>}
      >
        {hasPassword ? "Set" : "None"}
      </Line>
      <Line label="Recovery key" buttons={<button onClick={open(NewKey)}>Create new key…</button>}>
        {recoveryConfirmed ? "Saved" : "Not saved yet"}
      </Line>
    </section>
  )
}

/** Lets the vault open at the next start without its password. */
function OpensItself({ vault }: { vault: LocalVault }) {
  const { userId } = vault
  const [on, setOn] = useState(false)
  const { run, busy, error } = useAction()
  useEffect(() => {
    run(async () => setOn((await call("cache_load_remembered_session", { userId })) !== null))
  }, [vault]) // a new password turns it off

  const change = async (wanted: boolean) => {
    if (wanted) {
      const session = await call("sek_store_session", { userId })
      await call("cache_store_remembered_session", { ...session, userId, createdAt: Date.now() })
      setOn(true)
    } else {
      await call("cache_delete_remembered_session", { userId })
      setOn(false)
      // The keyring may refuse or not respond. Without the session, the key in it opens nothing.
      await call("sek_disable_auto_unlock", { userId }).catch(() => {})
    }
  }
  return (
    <Group label="On startup">
      <Check
        label="Unlock without the password on this computer"
        checked={on}
        change={(wanted) => run(() => change(wanted))}
      />
      {error && <p role="alert">{error}</p>}
      {busy && <KeyringWait />}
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
    <Panel title="Rename vault" close={close} main={{ label: "Rename", act: rename }}>
      <NameOf value={name} change={setName} />
    </Panel>
  )
}

function Password({ vault: { userId, hasPassword }, close }: PanelProps) {
  const [current, setCurrent] = useState("")
  const [next, setNext] = useNewPassword()
  const change = async (newPassword: string) => {
    const input = { userId, currentPassword: current, newPassword }
    await provingVault(call("km_local_vault_change_password", { input }))
    await refreshVaults()
    close()
  }
  return (
    <Panel
      title="Vault password"
      close={close}
      main={{ label: hasPassword ? "Change" : "Set", act: () => change(requiredPassword(next)) }}
      danger={hasPassword ? { label: "Remove password", act: () => change("") } : undefined}
    >
      {hasPassword && <Secret autoFocus label="Old password" value={current} change={setCurrent} />}
      <NewPasswordFields label="New password" autoFocus={!hasPassword} value={next} change={setNext} />
      <small>Without a password, anyone using your account on this computer can open the vault.</small>
    </Panel>
  )
}

/** Replaces the recovery key. */
function NewKey({ vault: { userId, hasPassword }, close }: PanelProps) {
  const [password, setPassword] = useState("")
  const make = async () => {
    const words = await provingVault(call("km_local_vault_new_recovery_key", { userId, password }))
    showRecoveryKey(userId, words)
    close()
    await refreshVaults()
  }
  return (
    <Panel title="New recovery key" close={close} main={{ label: "Create", act: make }}>
      <p className="quiet">Your old recovery key will stop working.</p>
      {hasPassword && <Secret autoFocus label="Password" value={password} change={setPassword} />}
    </Panel>
  )
}

import { useEffect, useState } from "react"

import { type LocalVault, call } from "../backend"
import { Field, Form, Group } from "../ui/Form"
import { useAction } from "../ui/useAction"
import { RecoveryWords } from "../start/RecoveryWords"
import { lock, refreshVaults, useVault } from "../start/store"
import "../start/Vault.css"

export function VaultSettings({ userId }: { userId: string }) {
  const vault = useVault(({ vaults }) => vaults.find((vault) => vault.userId === userId))
  const locking = useAction(lock)
  if (!vault) return null
  return (
    <>
      <h2>Vault</h2>
      <Name vault={vault} />
      {vault.hasPassword && <OpensItself userId={userId} />}
      <div className="form-actions">
        <button title="Ctrl+Shift+L" onClick={() => locking.run()}>
          Lock
        </button>
        {locking.error && <p role="alert">{locking.error}</p>}
      </div>

      <h2>Password</h2>
      <Password key={String(vault.hasPassword)} vault={vault} />

      <h2>Recovery words</h2>
      <Words vault={vault} />
    </>
  )
}

function Name({ vault }: { vault: LocalVault }) {
  const [name, setName] = useState(vault.displayName ?? "")
  const rename = async () => {
    await call("km_local_vault_rename", { userId: vault.userId, displayName: name.trim() || null })
    await refreshVaults()
  }
  return (
    <Form submit="Rename" onSubmit={rename}>
      <Field label="Name">
        <input value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
    </Form>
  )
}

/** Whether the vault opens at the next start without its password. */
function OpensItself({ userId }: { userId: string }) {
  const [on, setOn] = useState(false)
  useEffect(() => {
    call("cache_load_remembered_session", { userId }).then((session) => setOn(session !== null))
  }, [userId])

  const { run, error } = useAction(async (wanted: boolean) => {
    if (wanted) {
      const session = await call("sek_store_session", { userId })
      await call("cache_store_remembered_session", { ...session, userId, createdAt: Date.now() })
    } else {
      await call("sek_disable_auto_unlock", { userId })
      await call("cache_delete_remembered_session", { userId })
    }
    setOn(wanted)
  })
  return (
    <Group label="At the start">
      <label className="check">
        <input type="checkbox" checked={on} onChange={(event) => run(event.target.checked)} />
        Open without the password on this computer
      </label>
      {error && <p role="alert">{error}</p>}
    </Group>
  )
}

function Password({ vault }: { vault: LocalVault }) {
  const [current, setCurrent] = useState("")
  const [next, setNext] = useState("")
  const [again, setAgain] = useState("")

  const change = async () => {
    if (next !== again) throw "The two passwords differ."
    const input = { userId: vault.userId, currentPassword: current, newPassword: next }
    await call("km_local_vault_change_password", { input })
    setCurrent("")
    setNext("")
    setAgain("")
    await refreshVaults()
  }
  return (
    <Form submit={vault.hasPassword ? "Change password" : "Set password"} onSubmit={change}>
      {vault.hasPassword && (
        <Field label="Old password">
          <input type="password" value={current} onChange={(event) => setCurrent(event.target.value)} />
        </Field>
      )}
      <Field label="New password">
        <input
          type="password"
          placeholder="None"
          value={next}
          onChange={(event) => setNext(event.target.value)}
        />
      </Field>
      {next && (
        <Field label="Once more">
          <input type="password" value={again} onChange={(event) => setAgain(event.target.value)} />
        </Field>
      )}
    </Form>
  )
}

/** New recovery words, in place of the old ones. */
function Words({ vault: { userId, hasPassword, recoveryConfirmed } }: { vault: LocalVault }) {
  const [password, setPassword] = useState("")
  const [words, setWords] = useState("")

  if (words) {
    const done = async (kept: boolean) => {
      if (kept) await call("km_local_vault_confirm_recovery", { userId })
      setWords("")
      await refreshVaults()
    }
    return <RecoveryWords words={words} done={done} />
  }
  const make = async () => {
    setWords(await call("km_local_vault_new_recovery_key", { userId, password }))
    setPassword("")
  }
  return (
    <Form submit="Make new ones" onSubmit={make}>
      {!recoveryConfirmed && <p role="alert">You haven't confirmed that you kept the recovery words.</p>}
      {hasPassword && (
        <Field label="Password">
          <input type="password" value={password} onChange={(event) => setPassword(event.target.value)} />
        </Field>
      )}
    </Form>
  )
}

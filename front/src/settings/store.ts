import { create } from "zustand"

import { call } from "../backend"

const file = "settings.local.json"

/** The settings that the back end reads, with its defaults. */
export interface Settings {
  sshHostKeyPolicy: "password" | "always" | "refuse"
  sshKeepalive: "off" | "15s" | "30s" | "60s"
  /** Accounts that log their terminal sessions. */
  sessionLogsByUser: Record<string, boolean>
}

const defaults: Settings = { sshHostKeyPolicy: "password", sshKeepalive: "30s", sessionLogsByUser: {} }

export const useSettings = create<Settings>(() => defaults)

export async function loadSettings() {
  const keys = Object.keys(defaults) as (keyof Settings)[]
  const values = await Promise.all(keys.map((key) => call("store.get", { file, key })))
  useSettings.setState(
    Object.fromEntries(keys.flatMap((key, index) => (values[index] === null ? [] : [[key, values[index]]]))),
  )
}

export async function changeSettings(change: Partial<Settings>) {
  await call("store.set", { file, values: change })
  useSettings.setState(change)
}

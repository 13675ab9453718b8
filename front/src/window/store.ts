import { create } from "zustand"

import { closeTerminal, openTerminal, useSessions } from "../sessions/terminal/sessions"
import { lock } from "../start/store"
import type { Command } from "./shortcuts"

/** The pages that are always there. Beside them, a terminal's tab shows under its id. */
export const pages = ["hosts", "keys", "settings"] as const

export const useView = create<{ shown: string }>(() => ({ shown: "hosts" }))

export const show = (shown: string) => useView.setState({ shown })

const terminals = () => useSessions.getState().tabs.map((tab) => tab.id)

export const showTerminal = (hostId: string) => show(openTerminal(hostId))

/** Closes a terminal's tab; its neighbour takes its place. */
export function closeTab(id: string) {
  if (useView.getState().shown === id) {
    const tabs = terminals()
    const index = tabs.indexOf(id)
    show(tabs[index + 1] ?? tabs[index - 1] ?? "hosts")
  }
  return closeTerminal(id)
}

export function carryOut(command: Command) {
  const { shown } = useView.getState()
  const step = (by: number) => {
    const tabs = [...pages, ...terminals()]
    show(tabs[(tabs.indexOf(shown) + by + tabs.length) % tabs.length]!)
  }
  switch (command) {
    case "next":
      return step(1)
    case "previous":
      return step(-1)
    case "close":
      return terminals().includes(shown) ? closeTab(shown) : undefined
    case "lock":
      return lock()
    case "hosts":
    case "keys":
    case "settings":
      return show(command)
    default: {
      const tab = terminals()[Number(command.split(" ")[1]) - 1]
      return tab ? show(tab) : undefined
    }
  }
}

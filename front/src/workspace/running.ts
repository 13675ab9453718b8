import { create } from "zustand"

import { type SessionTab, on } from "../backend"

/** The sessions in which a program runs that would end with them. */
const useRunning = create<{ sessions: readonly string[] }>(() => ({ sessions: [] }))

export const followRunning = () => on("ssh-sessions-running", (sessions) => useRunning.setState({ sessions }))

export const runs = ({ sshSessionId }: SessionTab) =>
  useRunning.getState().sessions.includes(sshSessionId ?? "")

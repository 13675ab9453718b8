import { create } from "zustand"

import { type SessionTab, on } from "../backend"

/** The sessions in which a program is running that closing them would stop. */
const useRunning = create<{ sessions: readonly string[] }>(() => ({ sessions: [] }))

export const followRunning = () => on("ssh-sessions-running", (sessions) => useRunning.setState({ sessions }))

export const runs = ({ sshSessionId }: SessionTab) =>
  useRunning.getState().sessions.includes(sshSessionId ?? "")

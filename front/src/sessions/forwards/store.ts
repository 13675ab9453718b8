import { create } from "zustand"

import { type ForwardSpec, type Tunnel, call, on } from "../../backend"
import { closeQuestion, useQuestions } from "../../ui/questions"
import { forgetForwards } from "./ofTerminals"
import { start } from "./start"

interface Forwards {
  /** The running forwards, as last reported by the back end. */
  tunnels: readonly Tunnel[]
  /** Why the last start failed: for a whole host by its id, for one forward by its `forwardKey`. */
  refusals: Readonly<Record<string, string>>
}

export const useForwards = create<Forwards>(() => ({ tunnels: [], refusals: {} }))

export const forwardKey = (hostId: string, { id }: Pick<ForwardSpec, "id">) => `${hostId}/${id}`

/** The place for the questions of forwards' connections, unless the forwards belong to a terminal. */
export const place = "forwards"

/** Keeps the list of running forwards up to date until the returned function is called. */
export function followForwards() {
  const tell = (tunnels: Tunnel[]) => useForwards.setState({ tunnels })
  const stop = on("tunnels-changed", tell)
  call("tunnel_list").then(tell)
  return () => {
    stop()
    starts.clear()
    const { questions } = useQuestions.getState()
    for (const question of questions) if (question.place === place) closeQuestion(question.id)
    useForwards.setState({ tunnels: [], refusals: {} })
  }
}

/** The latest start of each host. Removed when the user stops the host. */
const starts = new Map<string, object>()

const refuse = (refusals: Record<string, string>) =>
  useForwards.setState((state) => ({ refusals: { ...state.refusals, ...refusals } }))

/** Forgets why forwards didn't start. */
export function forgetRefusals(hostId: string, forwards: readonly ForwardSpec[]) {
  const gone = new Set([hostId, ...forwards.map((forward) => forwardKey(hostId, forward))])
  useForwards.setState(({ refusals }) => ({
    refusals: Object.fromEntries(Object.entries(refusals).filter(([place]) => !gone.has(place))),
  }))
}

/** Starts forwards and connects their host if necessary. Other forwards of the host keep running. */
export async function startForwards(hostId: string, forwards: ForwardSpec[]) {
  const attempt = {}
  starts.set(hostId, attempt)
  forgetRefusals(hostId, forwards)
  try {
    const failed = await start({ hostId, forwards, place })
    refuse(Object.fromEntries(failed.map((forward) => [forwardKey(hostId, forward), forward.message])))
  } catch (reason) {
    if (starts.get(hostId) === attempt) refuse({ [hostId]: String(reason) })
  }
}

const runningOn = (hostId: string) =>
  useForwards.getState().tunnels.find((tunnel) => tunnel.hostId === hostId)?.forwards ?? []

export async function stopHost(hostId: string) {
  starts.delete(hostId)
  await forgetForwards(runningOn(hostId).map(({ id }) => id))
  await call("tunnel_stop_host", { hostEntryId: hostId })
}

/** Stops a forward. Stopping the last one of a host also closes the connection. */
export async function stopForward(hostId: string, forwardId: string) {
  if (runningOn(hostId).length === 1) return stopHost(hostId)
  await forgetForwards([forwardId])
  await call("tunnel_stop", { hostEntryId: hostId, forwardId })
}

import "./bridge"
import type * as contract from "./contract"
import type { Commands, ErrorKind } from "./contract"
import type { PageEvents } from "./pages"

export type * from "./contract"
export type * from "./names"
export type * from "./pages"
export { thisWindow } from "./window"
export { environment } from "./bridge"

export interface Events extends contract.Events, PageEvents {}

/** Returns the kind of error with which a call failed, for code that decides by it. `String(reason)` is the sentence
 *  for the user. */
export const kindOf = (reason: unknown) => (reason as { kind?: ErrorKind } | null)?.kind ?? "other"

/** The back end's own sentence would only say that something failed. */
function nameFullDisk(reason: unknown): never {
  if (kindOf(reason) === "diskFull") Object.assign(reason as object, { toString: () => "The disk is full." })
  throw reason
}

/** Calls a command of the back end. For errors, see `kindOf`. */
export function call<C extends keyof Commands>(
  command: C,
  ...args: Parameters<Commands[C]>
): Promise<ReturnType<Commands[C]>> {
  const [named]: [object?] = args
  return window.__VOSTEL__.invoke(command, named).catch(nameFullDisk) as Promise<ReturnType<Commands[C]>>
}

/** Listens to an event of the back end. Returns a function that stops listening. */
export function on<E extends keyof Events>(event: E, handler: (payload: Events[E]) => void): () => void {
  return window.__VOSTEL__.listen(event, (payload) => handler(payload as Events[E]))
}

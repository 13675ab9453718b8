import type { ErrorKind } from "../src/backend"
import type { Commands } from "../src/backend/commands"

/** Tells the page of an event. */
export type Emit = (event: string, payload: unknown) => void

/** What the back end rejects with where pages decide by the kind. */
export const refusal = (kind: ErrorKind, text: string) =>
  Object.assign(new Error(text), { kind, toString: () => text })

/** What some commands answer. */
export type Answers = { [C in keyof Commands]?: (args: any) => unknown }

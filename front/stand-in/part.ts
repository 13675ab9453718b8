import type { Commands, ErrorKind } from "../src/backend"

/** Sends an event to the page. */
export type Emit = (event: string, payload: unknown) => void

/** An error as the back end rejects with it, for pages that decide by its kind. */
export const refusal = (kind: ErrorKind, text: string) =>
  Object.assign(new Error(text), { kind, toString: () => text })

/** Functions that stand in for commands of the back end. */
export type Answers = { [C in keyof Commands]?: (args: any) => unknown }

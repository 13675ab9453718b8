import type { Commands } from "../src/backend/commands"

/** Tells the page of an event. */
export type Emit = (event: string, payload: unknown) => void

/** What some commands answer. */
export type Answers = { [C in keyof Commands]?: (args: any) => unknown }

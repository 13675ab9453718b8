import type { Commands } from "../src/backend/commands"

type Emit = (event: string, payload: unknown) => void

export const updates = (_emit: Emit): { [C in keyof Commands]?: (args: any) => unknown } => ({})

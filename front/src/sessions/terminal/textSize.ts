import { shared } from "../../ui/shared"

const usual = 13

const { use, set } = shared("text-size", usual)
/** The size of the text in all terminals, in pixels. */
export const useTextSize = use

/** One larger or smaller; 0 is as it was. */
export const changeTextSize = (by: 1 | 0 | -1) =>
  set(by ? Math.min(Math.max(use.getState().value + by, 8), 32) : usual)

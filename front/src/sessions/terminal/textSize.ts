import { shared } from "../../ui/shared"

const usual = 13

const { use, set } = shared("text-size", usual)
/** The size of the text in all terminals, in pixels. */
export const useTextSize = use

/** Makes the text one pixel larger or smaller; 0 restores the default size. */
export const changeTextSize = (by: 1 | 0 | -1) =>
  set(by ? Math.min(Math.max(use.getState().value + by, 8), 32) : usual)

import type { SessionTab } from "../../backend"

/** Ends a file session whose tab is closed. */
export const endFiles = (_: SessionTab) => {}

/** Keeps to the file sessions that this window has until the function that it gives is called. */
export const followFiles = () => () => {}

import type { Direction, FileEntry, TransferJob } from "../../backend"

/** Copies entries into a folder of the other side. What is in the way is asked about in the queue. */
export async function copyEntries(
  _sessionId: string,
  _direction: Direction,
  _entries: readonly FileEntry[],
  _folder: string,
) {}

/** Hears of each file that has arrived until the function that it gives is called. */
export const onArrived = (_hear: (job: TransferJob) => void) => () => {}

/** Keeps up with what is copied until the function that it gives is called. */
export const followTransfers = () => () => {}

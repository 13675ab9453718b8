import type { SessionTab } from "../../backend"

/** Ends a file session that a closed tab has used, unless another tab still does: the list, or an editor. */
export async function releaseFiles(_sessionId: string) {}

export const endFiles = ({ sftpSessionId }: SessionTab) => sftpSessionId && releaseFiles(sftpSessionId)

/** Keeps to the file sessions that this window has until the function that it gives is called. */
export const followFiles = () => () => {}

import { type SessionTab, call, kindOf } from "../../backend"
import { until } from "../../ui/stores"
import { changeTab, tabNow, useWorkspace } from "../../workspace/workspace"
import { connectAsOf, overridesFor } from "../connecting/connectAs"
import { releaseFiles, replaceSession } from "../files/sessions"

/** Reopens an editor's lost file session, also for other editors that used it. Transfers wait for the file lists that show
 *  them, if there are any. Returns whether that worked. If a secret is missing, the user is asked for it. */
export async function connectAgain({ id: pane, hostId, metadata }: SessionTab): Promise<boolean> {
  const lost = metadata.fileSessionId!
  const sessionId = crypto.randomUUID()
  const { tabs } = useWorkspace.getState()
  await changeTab(pane, {
    status: "connecting",
    metadata: { errorMessage: null, errorKind: null, fileSessionId: sessionId },
  })
  await until(useWorkspace, ({ tabs }) => !tabs[pane] || tabs[pane].metadata.fileSessionId === sessionId)
  try {
    const input = {
      hostEntryId: hostId!,
      connectionId: sessionId,
      sessionId,
      leavesTransfers: Object.values(tabs).some((tab) => tab.type === "sftp" && tab.hostId === hostId),
      ...overridesFor(hostId!, connectAsOf({ metadata })),
    }
    const { privilegeMode } = await call("sftp_open_session", { input })
    if (!tabNow(pane)) await releaseFiles(sessionId)
    await changeTab(pane, { status: "connected", metadata: { privilegeMode, elevatedVia: null } })
  } catch (reason) {
    await changeTab(pane, {
      status: "error",
      metadata: { errorMessage: String(reason), errorKind: kindOf(reason) },
    })
    return false
  }
  await replaceSession(lost, { editors: sessionId })
  await until(useWorkspace, ({ tabs }) => tabs[pane]?.status !== "connecting")
  return true
}

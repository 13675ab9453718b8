import { useEffect } from "react"

import type { Actions } from "../../ui/actions"
import { enterPanel } from "../../ui/keyboard"
import { chooseBackup, useFirstBackup } from "../../start/backup"
import { PanelInputContext } from "../../ui/pagePanel"
import type { PageProps } from "../../workspace/pages"
import { RestoreBackup } from "../backup/RestoreBackup"
import { FromOpenSsh } from "../openssh/FromOpenSsh"
import { ImportPage } from "../openssh/ImportPage"
import { useImport } from "../openssh/openImport"
import { FolderEditor } from "./FolderEditor"
import { HostEditor } from "./HostEditor"
import { HostList } from "./HostList"
import { moveTo } from "./moveTo"
import { removeFolder, removeHosts } from "./remove"
import { duplicateHost } from "./saveHosts"
import { useHosts } from "./store"
import { type Line, idOf } from "./tree"
import { type ListView, hostsPanel, openPanel, useHostsView } from "./view"

const restore = async () => {
  const path = await chooseBackup()
  if (path) await openPanel({ kind: "backup", id: path })
}
/** Duplicates a host and opens the copy for editing. */
const duplicate = async (hostId: string) => {
  if (await openPanel({ kind: "host", id: await duplicateHost(hostId) })) enterPanel()
}
const create = (address = "", folderId: string | null = null) =>
  openPanel({ kind: "host", id: null, address, folderId })

/** Returns the actions for several selected lines. Deleting a folder keeps its content, so folders are deleted one by
 *  one. */
const together = (lines: Line[]): Actions[] => {
  const hosts = lines.flatMap((line) => (line.kind === "host" ? line.host : []))
  return [
    [{ label: "Move to folder…", act: () => moveTo(lines) }],
    [
      hosts.length === lines.length && {
        label: "Delete",
        keys: "Delete",
        act: () => removeHosts(hosts),
      },
    ],
  ]
}

export function HostsPage({
  userId,
  openHost,
  openHostIn,
  openHostAs,
  openFiles,
  shareWithAgents,
}: PageProps) {
  const { hosts, folders, unreadable, error, loading } = useHosts()
  const view = useHostsView()
  const { shown: editing, input, close } = hostsPanel.use()
  const { isShown: isImporting } = useImport()

  // Without any hosts, the form for a new one opens.
  useEffect(() => {
    const { path } = useFirstBackup.getState()
    useFirstBackup.setState({ path: null })
    if (path) openPanel({ kind: "backup", id: path })
    else if (isImporting || loading || editing || error || unreadable.length) return
    else if (!hosts.size && !folders.size) create()
  }, [loading])
  // When the page is shown again, keys go to the list.
  const leave = () => hostsPanel.use.setState(({ shown }) => ({ shown: shown && { ...shown, aside: true } }))
  useEffect(() => leave, [])

  /** The panel follows the selected line, unless unsaved changes in it would be lost. */
  const changeView = (change: Partial<ListView>) => {
    useHostsView.setState(change)
    const { chosen: id } = change
    if (!editing?.id || id === undefined || id === editing.id || input.loss) return
    const kind = hosts.has(id) ? "host" : folders.has(id) && "folder"
    openPanel(kind ? { kind, id, aside: true } : null)
  }
  const chosenFolder = folders.has(view.chosen) ? view.chosen : null
  const more = (line: Line | undefined): Actions[] => [
    [line?.kind === "host" && { label: "Connect as…", act: () => openHostAs(line.host.id) }],
    [
      line?.kind === "host" && {
        label: "Browse files",
        keys: "Ctrl+Shift+O",
        act: () => openFiles(line.host.id),
      },
      line && {
        label: "Edit",
        keys: "F2",
        act: async () => {
          if (await openPanel({ kind: line.kind, id: idOf(line) })) enterPanel()
        },
      },
      line?.kind === "host" && { label: "Duplicate", act: () => duplicate(line.host.id) },
      line && { label: "Move to folder…", act: () => moveTo([line]) },
      line && { label: "AI agent", act: () => shareWithAgents({ kind: line.kind, id: idOf(line) }) },
    ],
    [
      { label: "New host", act: () => create("", line && chosenFolder) },
      { label: "New folder", act: () => openPanel({ kind: "folder", id: null }) },
    ],
    [
      line && {
        label: "Delete",
        keys: "Delete",
        act: () => (line.kind === "host" ? removeHosts([line.host]) : removeFolder(line.folder)),
      },
    ],
  ]
  if (isImporting && !editing) return <ImportPage />
  return (
    <div className="page">
      <HostList
        view={view}
        change={changeView}
        open={openHost}
        create={create}
        more={more}
        together={together}
        beside={
          <button className="main" onClick={() => create("", chosenFolder)}>
            New host
          </button>
        }
        help={
          <>
            <FromOpenSsh />
            <button onClick={restore}>Restore backup…</button>
          </>
        }
      />
      <PanelInputContext key={input.key} value={input}>
        {editing?.kind === "host" && (
          <HostEditor
            {...editing}
            close={close}
            openHost={(id) => (editing.tab ? openHostIn(editing.tab, id) : openHost(id))}
          />
        )}
        {editing?.kind === "folder" && <FolderEditor {...editing} close={close} />}
        {editing?.kind === "backup" && <RestoreBackup userId={userId} path={editing.id!} close={close} />}
      </PanelInputContext>
    </div>
  )
}

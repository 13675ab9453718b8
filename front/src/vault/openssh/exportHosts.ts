import { call } from "../../backend"
import { vaultName, vaultNow } from "../../start/store"
import { counted } from "../../ui/text"
import { type Folder, useHosts } from "../hosts/store"

/** The names of the folders around something, the outermost first. */
function pathOf(folderId: string | null, folders: ReadonlyMap<string, Folder>): string[] {
  const around: Folder[] = []
  for (let at = folders.get(folderId ?? ""); at && !around.includes(at); at = folders.get(at.parentId ?? ""))
    around.unshift(at)
  return around.map(({ name }) => name)
}

/** Writes all hosts into a file that OpenSSH reads, and says in a few lines what is in it. */
export async function exportHosts(userId: string): Promise<string[]> {
  const { hosts, folders } = useHosts.getState()
  const vault = vaultNow()
  const chosen = [...hosts.values()].map(({ id, folderId }) => ({ id, folder: pathOf(folderId, folders) }))
  const made = await call("ssh_config_export", {
    input: { expectedUserId: userId, workspaceName: vault ? vaultName(vault) : "", hosts: chosen },
  })
  const path = await call("dialog.save", {
    options: { title: "Export", defaultPath: made.suggestedFileName },
  })
  if (!path) return []
  await call("local_write_text_file", { path, content: made.text })
  return [
    `${counted(made.hosts, "host")} saved in ${path}. No secret is in it: put the key files into ~/.ssh.`,
    ...made.leftOut.map(({ name, reason }) => `${name} is left out. ${reason}`),
    ...(made.unreadable ? [`${counted(made.unreadable, "host")} couldn’t be opened.`] : []),
  ]
}

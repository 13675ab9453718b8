import { call } from "../../backend"
import { counted } from "../../ui/text"
import { vaultName, vaultNow } from "../../start/store"
import { useHosts } from "../hosts/store"
import { pathOf } from "../hosts/tree"

/** Writes all hosts into a file that OpenSSH reads, and says in a few lines what is in it. */
export async function exportHosts(userId: string): Promise<string[]> {
  const { hosts, folders } = useHosts.getState()
  const vault = vaultNow()
  const chosen = [...hosts.values()].map(({ id, folderId }) => ({
    id,
    folder: pathOf(folderId, folders)
      .map(({ name }) => name)
      .reverse(),
  }))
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

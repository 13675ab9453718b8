import { call } from "../../backend"
import { counted } from "../../ui/text"
import { vaultName, vaultNow } from "../../start/store"
import { useHosts } from "../hosts/store"
import { pathOf } from "../hosts/tree"

/** A report about an exported configuration. */
export interface Exported {
  lines: string[]
  /** The keys whose files the configuration names. */
  keys: { entryId: string; fileName: string }[]
}

/** Exports all hosts to a configuration file for OpenSSH, and returns a report. Returns null if the user cancels. */
export async function exportHosts(userId: string): Promise<Exported | null> {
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
    options: { title: "Export hosts", defaultPath: made.suggestedFileName },
  })
  if (!path) return null
  await call("local_write_text_file", { path, content: made.text })
  const needed = made.keys.length ? " It expects your keys in ~/.ssh." : ""
  const lines = [
    `Exported ${counted(made.hosts, "host")} to ${path}. The file contains no passwords or keys.${needed}`,
    ...made.leftOut.map(({ name, reason }) => `${name} wasn’t exported. ${reason}`),
    ...(made.unreadable ? [`${counted(made.unreadable, "host")} couldn’t be read.`] : []),
  ]
  return { lines, keys: made.keys }
}

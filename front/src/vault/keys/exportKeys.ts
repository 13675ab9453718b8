import { call } from "../../backend"
import { inFolder } from "../../ui/paths"
import { ask } from "../../ui/questions"
import { counted, firstOf } from "../../ui/text"
import { unzip } from "./unzip"

interface WantedKey {
  entryId: string
  /** The name of the private key's file, with which the names of the other files begin. By default, it comes from the
   *  key's label. */
  fileName?: string
}

/** The names and contents of a key's files. */
async function filesOf({ entryId, fileName }: WantedKey): Promise<[name: string, text: string][]> {
  const { data, filename } = await call("vm_export_key_bundle", { entryId })
  const usual = filename.slice(0, -".zip".length)
  const files = await unzip(Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0)))
  const { certificate } = await call("vm_get_entry_data", { entryId, includeSensitive: false })
  if (certificate) files.push([`${usual}-cert.pub`, `${certificate.trim()}\n`]) // where `ssh` looks for it
  return files.map(([name, text]) => [(fileName ?? usual) + name.slice(usual.length), text])
}

/** Writes keys as files to a folder that the user chooses. Returns a sentence about the result, or an empty text if the
 *  user cancels. */
export async function exportKeys(keys: readonly WantedKey[]): Promise<string> {
  const defaultPath = `${await call("local_get_home_dir")}/.ssh/`
  const title = keys.length === 1 ? "Export key" : "Export keys"
  const chosen = await call("dialog.open", { options: { title, defaultPath, directory: true } })
  if (typeof chosen !== "string") return ""
  const folder = chosen.replace(/(.)\/$/, "$1")
  const files = (await Promise.all(keys.map(filesOf))).flat()
  const there = await Promise.all(
    files.map(([name]) => call("local_get_path_info", { path: inFolder(folder, name) })),
  )
  const old = files.flatMap(([name], index) => (there[index] ? name : []))
  const text = `${old.length === 1 ? "The file" : "The files"} in ${folder} will be lost.`
  if (old.length && !(await ask({ title: `Replace ${firstOf(old)}?`, text, yes: "Replace" }))) return ""
  for (const [name, content] of files) {
    const isPublic = name.endsWith(".pub")
    const path = inFolder(folder, name)
    await call("local_write_text_file", { path, content, ...(!isPublic && { permissions: 0o600 }) })
  }
  return `Exported ${counted(keys.length, "key")} to ${folder}.`
}

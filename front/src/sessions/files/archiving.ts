import type { ArchiveCapabilities, ArchiveFormat } from "../../backend"
import type { Action, Actions } from "../../ui/actions"
import { inFolder, nameOf } from "../../ui/paths"
import type { Folder } from "./folder"

const endings: [RegExp, keyof ArchiveCapabilities][] = [
  [/\.(tar\.gz|tgz)$/i, "canExtractTarGz"],
  [/\.(tar\.bz2|tbz2)$/i, "canExtractTarBz2"],
  [/\.(tar\.xz|txz)$/i, "canExtractTarXz"],
  [/\.tar$/i, "canExtractTar"],
  [/\.zip$/i, "canExtractZip"],
]

/** A name that nothing in the folder has yet. */
function free(folder: Folder, name: string, ending = "") {
  const names = new Set(folder.now.entries.map((entry) => entry.name))
  let free = name + ending
  for (let number = 2; names.has(free); ++number) free = `${name} ${number}${ending}`
  return free
}

/** What can be done with archives in a list now. */
export function archiving(folder: Folder): Actions {
  const { archives, realPath } = folder.now
  const targets = folder.targets()
  const [first] = targets
  if (!archives || !first) return []

  const pack = (format: ArchiveFormat): Action => {
    const outputName = free(
      folder,
      targets.length > 1 ? nameOf(realPath) || "files" : first.name,
      `.${format}`,
    )
    const sourceNames = targets.map(({ name }) => name)
    const work = () => folder.place.pack({ baseDir: realPath, sourceNames, outputName, format })
    return {
      label: `Compress to ${outputName}`,
      act: () => folder.act(`Compressing to ${outputName}`, work, outputName),
    }
  }
  const [ending, can] = endings.find(([ending]) => ending.test(first.name)) ?? []
  const unpack = () => {
    const name = free(folder, first.name.replace(ending!, ""))
    const work = () =>
      folder.place.unpack({ archivePath: first.path, destinationDir: inFolder(realPath, name) })
    return folder.act(`Extracting ${first.name}`, work, name)
  }
  return [
    archives.canCreateTarGz && pack("tar.gz"),
    archives.canCreateZip && pack("zip"),
    targets.length === 1 && !first.isDir && can && archives[can] && { label: "Extract here", act: unpack },
  ]
}

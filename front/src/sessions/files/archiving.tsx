import type { ArchiveAbilities, ArchiveFormat, FileEntry } from "../../backend"
import type { Action, Actions } from "../../ui/actions"
import { folderOf, inFolder, nameOf, plainName } from "../../ui/paths"
import { isRoot, tabNow } from "../../workspace/workspace"
import { ArchiveContents } from "./ArchiveContents"
import { askBelow } from "./askBelow"
import type { FileList } from "./fileList"
import { type SideName, listsOf } from "./lists"

const endings: [RegExp, keyof ArchiveAbilities][] = [
  [/\.(tar\.gz|tgz)$/i, "canExtractTarGz"],
  [/\.(tar\.bz2|tbz2)$/i, "canExtractTarBz2"],
  [/\.(tar\.xz|txz)$/i, "canExtractTarXz"],
  [/\.tar$/i, "canExtractTar"],
  [/\.zip$/i, "canExtractZip"],
]

/** Returns a name that isn't used in the folder yet. */
function free(folder: FileList, name: string, ending = "") {
  const names = new Set(folder.now.entries.map((entry) => entry.name))
  let free = name + ending
  for (let number = 2; names.has(free); ++number) free = `${name} ${number}${ending}`
  return free
}

const kindOf = ({ name, isDir }: FileEntry) =>
  isDir ? undefined : endings.find(([ending]) => ending.test(name))?.[1]

/** Returns whether a file is an archive that can be read on its host. */
export function isArchive(folder: FileList, file: FileEntry) {
  const can = kindOf(file)
  return !!can && !!folder.now.archives?.[can]
}

/** Whether extracted files will belong to root, whoever's they were. */
function givesToRoot(pane: string, side: SideName) {
  const tab = tabNow(pane)
  return side === "remote" && !!tab && isRoot(tab)
}

/** Extracts an archive into a new folder beside it, unless that's in progress already. */
async function extract(folder: FileList, { name, path }: FileEntry) {
  const doing = `Extracting ${name}`
  if (folder.isDoing(doing)) return
  const [ending] = endings.find(([ending]) => ending.test(name))!
  const target = free(folder, name.replace(ending, ""))
  const destinationDir = inFolder(folderOf(path), target)
  const work = () => folder.files.unpack({ archivePath: path, destinationDir })
  await folder.act(doing, work, target)
}

/** Lists the contents of an archive below its row. */
export function showContents(pane: string, side: SideName, archive: FileEntry) {
  const folder = listsOf(pane)[side]
  const show = async () => {
    const entries = await folder.files.contents(archive.path)
    askBelow(pane, side, (close) => (
      <ArchiveContents
        name={archive.name}
        entries={entries}
        givesToRoot={givesToRoot(pane, side)}
        extract={() => extract(folder, archive)}
        close={close}
      />
    ))
  }
  return folder.act(`Reading ${archive.name}`, show, undefined, () => folder.files.stopContents(archive.path))
}

/** Returns the actions for compressing and extracting in a list. */
export function archiving(pane: string, side: SideName): Actions {
  const folder = listsOf(pane)[side]
  const { archives, realPath } = folder.now
  const targets = folder.targets()
  const [first] = targets
  if (!archives || !first) return []

  const pack = (format: ArchiveFormat): Action => {
    const ending = `.${format}`
    const outputName = free(folder, targets.length > 1 ? nameOf(realPath) || "files" : first.name, ending)
    const sourceNames = targets.map(({ name }) => name)
    const work = () => folder.files.pack({ baseDir: realPath, sourceNames, outputName, format })
    return {
      label: `Compress to ${plainName(outputName.slice(0, -ending.length), 32)}${ending}`,
      act: () => folder.act(`Compressing to ${outputName}`, work, outputName),
    }
  }
  const isOne = targets.length === 1 && isArchive(folder, first)
  const isPacked = targets.length === 1 && !!kindOf(first)
  return [
    !isPacked && archives.canCreateTarGz && pack("tar.gz"),
    !isPacked && archives.canCreateZip && pack("zip"),
    isOne && { label: "Show contents", act: () => showContents(pane, side, first) },
    isOne && {
      label: givesToRoot(pane, side) ? "Extract here, owned by root" : "Extract here",
      act: () => extract(folder, first),
    },
  ]
}

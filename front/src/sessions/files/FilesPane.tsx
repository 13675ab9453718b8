import type { PaneProps } from "../kinds"

/** A host's files beside those of this computer. */
export function FilesPane(_: PaneProps) {
  return <section className="files" />
}

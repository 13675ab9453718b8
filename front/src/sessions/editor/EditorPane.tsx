import type { PaneProps } from "../kinds"

/** A text file of a host or of this computer. */
export function EditorPane(_: PaneProps) {
  return <section className="editor" />
}

import { Text } from "@codemirror/state"

/** The format of a file besides its lines, so that saving keeps it. If line endings are mixed, lines end with "\n", and
 *  each "\r" stays in the text. */
export interface Form {
  /** The byte order mark that some programs write at the beginning. */
  mark: "" | "\ufeff"
  lineEnd: "\n" | "\r\n"
}

export const formOf = (content: string): Form => ({
  mark: content.startsWith("\ufeff") ? "\ufeff" : "",
  lineEnd: content.includes("\r\n") && !/(?<!\r)\n|\r(?!\n)/.test(content) ? "\r\n" : "\n",
})

export const linesOf = (content: string, { mark, lineEnd }: Form) =>
  Text.of(content.slice(mark.length).split(lineEnd))

export const contentOf = (lines: Text, { mark, lineEnd }: Form) =>
  mark + lines.sliceString(0, undefined, lineEnd)

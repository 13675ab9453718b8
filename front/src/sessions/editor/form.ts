import { Text } from "@codemirror/state"

/** What a file has beside its lines, so that it comes back as it was. Where the ends of its lines don't agree, "\n" is
 *  one, and what else there is stays in the lines. */
export interface Form {
  /** What some programs put before a text. */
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

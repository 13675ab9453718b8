// Marks characters in an agent's text that the user could overlook or mistake. The back end replaces invisible ones with
// their names: "ls⟨U+200B⟩". This module finds those names, letters that look like Latin ones, and keys.

/** "hidden" is the name of an invisible character, "foreign" a letter that may look like another, and "key" the sign of a
 *  key, as in "^U". */
export interface Part {
  text: string
  is: "plain" | "hidden" | "foreign" | "key"
}

const name = /(⟨(?:U\+[0-9A-F]{4,6}(?: ×\d+)?|\d+ (?:invisible characters|combining marks|blank lines))⟩)/

/** Chinese, Japanese and Korean texts have Latin letters among their own, and none that look like them. */
const eastAsian = "(?=\\p{L})[\\p{scx=Han}\\p{scx=Hiragana}\\p{scx=Katakana}\\p{scx=Hangul}\\p{scx=Bopomofo}]"
/** Some of these letters look like others, such as halfwidth ones, or are only parts of a letter. */
const variants = "[\\p{CWKCF}\\u1100-\\u11FF\\uA960-\\uA97F\\uD7B0-\\uD7FF]"
/** The sign for "micro" has two codes. */
const micro = "\\u00B5\\u03BC"

/** Latin letters that look like others: ı, ĳ, ĸ, ŀ, ŉ and ſ. */
const latinVariants = "[\\u0131-\\u0133\\u0138\\u013F\\u0140\\u0149\\u017F]"

/** All that a command may contain without looking like something else. A letter that is followed by a separate accent
 *  isn't part of it: it looks like a letter with one code, even like "i" if the accent is a dot. */
const latinText = `[\\n\\t -~\\u00AA\\u00BA\\u00C0-\\u00D6\\u00D8-\\u00F6\\u00F8-\\u017F${micro}]`
const commandText = `(?:(?!${latinVariants})${latinText}|(?!${variants})${eastAsian})(?!\\p{M})`
const foreignSigns = new RegExp(`(?:(?!${commandText})[^])+`, "gu")

const word = /[\p{L}\p{M}\p{N}]+/gu
const latin = /\p{Script=Latin}/u
const foreignLetters = new RegExp(`(?:(?![\\p{Script=Latin}${micro}]|${eastAsian})\\p{L})+`, "gu")

/** Cuts the matches out of a text. NUL can separate them, as the back end has replaced any in the text. */
const cut = (text: string, is: Part["is"]): Part[] =>
  text.split("\0").map((text, index) => ({ text, is: index % 2 ? is : "plain" }))

const marked = "\0$&\0"
const ofCommand = (text: string) => cut(text.replace(foreignSigns, marked), "foreign")
/** In other texts, only a letter within a Latin word is suspicious, as in "gіthub" with a Cyrillic "і". */
const ofAnyLanguage = (text: string) =>
  cut(
    text.replace(word, (word) => (latin.test(word) ? word.replace(foreignLetters, marked) : word)),
    "foreign",
  )

/** The most parts that can be marked without a delay. No command that is safe to allow has more. */
const mostMarkedParts = 2000

/** Splits a text into parts that look different. `keys` are the positions of the signs of keys in it. Commands and paths
 *  are hardly ever in another language than the names of programs; the content of files may be. */
export function partsOf(text: string, anyLanguage: boolean, keys: readonly number[] = []): Part[] {
  const split = anyLanguage ? ofAnyLanguage : ofCommand
  const marked = (text: string) =>
    text.split(name).flatMap((text, index) => (index % 2 ? { text, is: "hidden" as const } : split(text)))
  const ends = keys.map((at) => at + (text[at] === "^" ? 2 : 1))
  return [...keys, text.length]
    .flatMap((at, index) => [
      ...marked(text.slice(ends[index - 1] ?? 0, at)),
      { text: text.slice(at, ends[index]), is: "key" as const },
    ])
    .filter(({ text }) => text)
}

/** Keys with which shells bring up earlier commands, or suggest them: arrows, Page Up and Page Down, Ctrl and Alt with a
 *  letter. */
const historyKeys = /\0\^(?:[EFNOPRSY]|\[(?:[O[][\d;]*[ABC]|\[[56]~|[jknp<>._]))/
/** Text in which shells don't expand "!", and, to keep it, text in double quotes, where they do. */
const literal = /("(?:\\.|[^"\\])*"?)|'[^'\0]*'|\\./g
/** As in "!!", "!$" and "^old^new". */
const historyWords = /![^\s\0=("']|(?:^|⏎)\^/

/** A prompt, which may contain a "!" of its own. */
const prompt = /^.*?[$#%>❯]\s/

/** Whether terminal input can bring up an earlier command, which the text doesn't show. `before` is what the terminal's
 *  line shows already. */
export function reachesHistory(parts: Part[], before = "") {
  const input = parts.map(({ text, is }) => (is === "key" ? `\0${text}` : text)).join("")
  const typed = before.replace(prompt, "") + input
  return historyKeys.test(typed) || historyWords.test(typed.replace(literal, "$1"))
}

/** Joins the parts beyond the limit into a single one. */
export const drawable = (parts: Part[]): Part[] =>
  parts.length > mostMarkedParts
    ? [
        ...parts.slice(0, mostMarkedParts),
        {
          text: parts
            .slice(mostMarkedParts)
            .map(({ text }) => text)
            .join(""),
          is: "plain",
        },
      ]
    : parts

/** Returns the number of invisible characters. */
export const countHidden = (parts: Part[]) =>
  parts
    .filter(({ text, is }) => is === "hidden" && !/marks|lines/.test(text))
    .reduce((sum, { text }) => sum + Number(/×(\d+)|(\d+) inv/.exec(text)?.slice(1).find(Boolean) ?? 1), 0)

/** Returns the number of characters that may look like others. A letter and its accents are one. */
export const countForeign = (parts: Part[]) =>
  parts.reduce((sum, { text, is }) => sum + (is === "foreign" ? text.match(/[^]\p{M}*/gu)!.length : 0), 0)

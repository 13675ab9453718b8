// Marks characters in an agent's text that the user could overlook. The back end replaces invisible ones with their
// names: "ls⟨U+200B⟩". This module finds and counts those names, and letters that look like Latin ones.

const name = /(⟨(?:U\+[0-9A-F]{4,6}(?: ×\d+)?|\d+ (?:invisible characters|combining marks|blank lines))⟩)/

const word = /[\p{L}\p{M}\p{N}]+/gu
const latin = /\p{Script=Latin}/u
/** Chinese, Japanese and Korean texts have Latin letters among their own, and none that look like them. Nor does the
 *  sign for "micro", which has two codes. */
const foreign =
  /(?:(?![\u00B5\u03BC\p{Script=Latin}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}])\p{L})+/gu

/** Splits a text so that every second part consists of non-Latin letters within a Latin word, as in "gіthub" with a
 *  Cyrillic "і". NUL can separate the parts, as the back end has replaced any in the text. */
const byForeign = (text: string) =>
  text.replace(word, (word) => (latin.test(word) ? word.replace(foreign, "\0$&\0") : word)).split("\0")

/** The most parts that can be marked without a delay. No command that is safe to allow has more. */
const most = 2000

const allParts = (text: string) =>
  text.split(name).flatMap((part, index) => (index % 2 ? part : byForeign(part)))

/** Splits a text so that every second part is to be marked. Beyond the limit, the rest is a single part. */
export function parts(text: string): string[] {
  const parts = allParts(text)
  return parts.length > most ? [...parts.slice(0, most), parts.slice(most).join("")] : parts
}

/** Returns the number of invisible characters in a text. */
export const countHidden = (text: string) =>
  text
    .split(name)
    .filter((part, index) => index % 2 && !/marks|lines/.test(part))
    .reduce((sum, part) => sum + Number(/×(\d+)|(\d+) inv/.exec(part)?.slice(1).find(Boolean) ?? 1), 0)

/** Returns the number of non-Latin letters within Latin words. */
export const countForeign = (text: string) =>
  allParts(text)
    .filter((part, index) => index % 2 && !name.test(part))
    .reduce((sum, part) => sum + [...part].length, 0)

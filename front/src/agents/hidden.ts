// What an agent's text would hide from its reader. The back end names what wouldn't show: "ls⟨U+200B⟩". These names are
// marked and counted here, and so are letters that pass for Latin ones.

const name = /(⟨(?:U\+[0-9A-F]{4,6}(?: ×\d+)?|\d+ (?:invisible characters|combining marks|blank lines))⟩)/

const word = /[\p{L}\p{M}\p{N}]+/gu
const latin = /\p{Script=Latin}/u
/** Chinese, Japanese and Korean texts have Latin letters among their own, and none that look like them. */
const foreign =
  /(?:(?![\p{Script=Latin}\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Script=Bopomofo}])\p{L})+/gu

/** In "gіthub" with a Cyrillic "і", every second part is such letters. The back end has named each NUL. */
const byForeign = (text: string) =>
  text.replace(word, (word) => (latin.test(word) ? word.replace(foreign, "\0$&\0") : word)).split("\0")

/** So many are marked without a wait. More are in no command that anybody should allow. */
const most = 2000

const allParts = (text: string) =>
  text.split(name).flatMap((part, index) => (index % 2 ? part : byForeign(part)))

/** Takes a text apart at what is to be marked: every second part. After very many, the rest stays whole. */
export function parts(text: string): string[] {
  const parts = allParts(text)
  return parts.length > most ? [...parts.slice(0, most), parts.slice(most).join("")] : parts
}

/** How many characters of a text don't show. */
export const countHidden = (text: string) =>
  text
    .split(name)
    .filter((part, index) => index % 2 && !/marks|lines/.test(part))
    .reduce((sum, part) => sum + Number(/×(\d+)|(\d+) inv/.exec(part)?.slice(1).find(Boolean) ?? 1), 0)

/** How many letters of a text stand in a Latin word and aren't Latin. */
export const countForeign = (text: string) =>
  allParts(text)
    .filter((part, index) => index % 2 && !name.test(part))
    .reduce((sum, part) => sum + [...part].length, 0)

// The back end names in an agent's texts what wouldn't show: "ls⟨U+200B⟩". These names are marked and counted here.

const name = /(⟨(?:U\+[0-9A-F]{4,6}(?: ×\d+)?|\d+ (?:invisible characters|combining marks|blank lines))⟩)/

/** So many are marked without a wait. More are in no command that anybody should allow. */
const most = 2000

/** Takes a text apart at these names: every second part is one. After very many, the rest stays whole. */
export function parts(text: string): string[] {
  const parts = text.split(name)
  return parts.length > most ? [...parts.slice(0, most), parts.slice(most).join("")] : parts
}

/** How many characters of a text don't show. */
export const countHidden = (text: string) =>
  text
    .split(name)
    .filter((part, index) => index % 2 && !/marks|lines/.test(part))
    .reduce((sum, part) => sum + Number(/×(\d+)|(\d+) inv/.exec(part)?.slice(1).find(Boolean) ?? 1), 0)

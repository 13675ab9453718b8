/** Whether a version comes after another one, by the rules of semver.org: 2.0.0-beta.9 < 2.0.0-beta.10 < 2.0.0. */
export function isNewer(version: string, than: string): boolean {
  const [a, b] = [version, than].map(partsOf) as [Parts, Parts]
  return (
    (compare(a.numbers, b.numbers) ||
      Number(!a.early.length) - Number(!b.early.length) ||
      compare(a.early, b.early)) > 0
  )
}

interface Parts {
  numbers: string[]
  /** The part after the dash of a prerelease version. */
  early: string[]
}

function partsOf(version: string): Parts {
  const [, numbers, early] = /^([^-+]*)-?([^+]*)/.exec(version)!
  return { numbers: numbers!.split("."), early: early ? early.split(".") : [] }
}

const isNumber = (part: string) => /^\d+$/.test(part)

function compare(a: string[], b: string[]): number {
  for (const [index, part] of a.entries()) {
    const other = b[index]
    if (other === undefined) return 1
    if (part === other) continue
    if (isNumber(part) && isNumber(other)) return Number(part) - Number(other)
    if (isNumber(part) !== isNumber(other)) return isNumber(part) ? -1 : 1
    return part < other ? -1 : 1
  }
  return a.length - b.length
}

/** As root, each change runs a script, and hosts allow fewer than ten at once. */
const atOnce = 8

/** Returns the entries in groups that can be changed at the same time. */
export const inGroups = <Entry>(entries: readonly Entry[]): Entry[][] =>
  Array.from({ length: Math.ceil(entries.length / atOnce) }, (_, group) =>
    entries.slice(group * atOnce, (group + 1) * atOnce),
  )

import { useState } from "react"

import type { ArchiveEntry } from "../../backend"
import { List } from "../../ui/List"
import { Question } from "../../ui/Question"
import { byName, countedAll, sizeText } from "../../ui/text"
import { plainName } from "../../ui/paths"

interface ArchiveContentsProps {
  name: string
  entries: ArchiveEntry[]
  givesToRoot: boolean
  extract: () => unknown
  close: () => void
}

/** Sorts entries by their paths, with the contents of each folder right after it. */
const sorted = (entries: ArchiveEntry[]) =>
  entries
    .map((entry) => ({ entry, key: entry.path.replaceAll("/", "\t") })) // which sorts before all others
    .sort((a, b) => byName(a.key, b.key))
    .map(({ entry }) => entry)

/** Lists the contents of an archive. A name may occur twice, so entries are identified by their index. */
export function ArchiveContents({ name, entries, givesToRoot, extract, close }: ArchiveContentsProps) {
  const [rows] = useState(() => sorted(entries).map((entry, place) => ({ ...entry, place: String(place) })))
  const [chosen, choose] = useState<string | null>(null)
  const folders = entries.filter(({ isDir }) => isDir).length
  const bytes = entries.reduce((sum, { size = 0 }) => sum + size, 0)
  const facts = [
    countedAll([folders, "folder"], [entries.length - folders, "file"]),
    bytes && sizeText(bytes),
  ]
  return (
    <Question
      title={plainName(name)}
      main={{
        label: "Extract here",
        act: () => {
          close()
          extract()
        },
      }}
      others={[{ label: "Close", keys: "Escape", act: close }]}
    >
      <p className="quiet">{facts.filter(Boolean).join(", ") || "This archive is empty."}</p>
      {givesToRoot && <p>Extracted files will belong to root.</p>}
      {rows.length > 0 && (
        <List
          id="archive"
          className="archive"
          label={`Contents of ${plainName(name)}`}
          rows={rows}
          keyOf={({ place }) => place}
          chosen={chosen}
          choose={({ place }) => choose(place)}
          rowHeight={24}
          aside
        >
          {({ path, isDir, size }) => (
            <>
              <span title={plainName(path, 1000)}>{plainName(path, 1000)}</span>
              <span className="at-end">{!isDir && size !== undefined && sizeText(size)}</span>
            </>
          )}
        </List>
      )}
    </Question>
  )
}

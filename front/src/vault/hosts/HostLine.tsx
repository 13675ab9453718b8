import type { Host } from "./store"
import type { Line } from "./tree"

interface HostLineProps {
  id: string
  line: Line
  chosen: boolean
  choose: () => void
  open: () => void
  edit: () => void
}

/** A host or a folder in the list. */
export function HostLine({ id, line, chosen, choose, open, edit }: HostLineProps) {
  const name = line.kind === "host" ? line.host.name : line.folder.name
  return (
    <div
      id={id}
      className="host-line"
      role="option"
      aria-selected={chosen}
      aria-label={name}
      style={{ paddingLeft: 10 + line.depth * 16 }}
      // The focus stays in the search field, so that the keys go on working.
      onMouseDown={(event) => {
        event.preventDefault()
        choose()
      }}
      onClick={line.kind === "folder" ? open : undefined}
      onDoubleClick={line.kind === "host" ? open : undefined}
    >
      {line.kind === "folder" ? (
        <>
          <i>{line.open ? "▾" : "▸"}</i>
          <b>{name}</b>
          <small>{line.count}</small>
        </>
      ) : (
        <>
          <i />
          <span>{name}</span>
          <code>{address(line.host)}</code>
          <time>{line.host.lastUsedAt && ago(line.host.lastUsedAt)}</time>
        </>
      )}
      <button
        className="plain"
        tabIndex={-1}
        aria-label={`Edit ${name}`}
        title="F2"
        onClick={(event) => {
          event.stopPropagation()
          edit()
        }}
      >
        Edit
      </button>
    </div>
  )
}

export const address = ({ username, host, port }: Host) =>
  `${username}@${host}${port === 22 ? "" : `:${port}`}`

const units = [
  ["minute", 60],
  ["hour", 3600],
  ["day", 86_400],
  ["month", 2_592_000],
  ["year", 31_536_000],
] as const
const relative = new Intl.RelativeTimeFormat("en", { style: "narrow" })

export function ago(time: number, now = Date.now()): string {
  const seconds = (now - time) / 1000
  const unit = units.findLast(([, length]) => seconds >= length)
  return unit ? relative.format(-Math.floor(seconds / unit[1]), unit[0]) : "just now"
}

import type { ReactNode } from "react"

import "./Panel.css"

/** What stands beside a list: the one thing of it that is looked at or changed. */
export function Panel({ title, close, children }: { title: string; close: () => void; children: ReactNode }) {
  return (
    <aside className="panel" aria-label={title} onKeyDown={(event) => event.key === "Escape" && close()}>
      <header>
        <h2>{title}</h2>
        <button className="plain" aria-label="Close" onClick={close}>
          ×
        </button>
      </header>
      {children}
    </aside>
  )
}

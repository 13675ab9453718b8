import { type ReactNode, useEffect, useState } from "react"

import "./Panel.css"

/** What stands beside a list: the one thing of it that is looked at or changed. Escape closes it, wherever the
 *  focus is, and the focus goes back to where it was. */
export function Panel({ title, close, children }: { title: string; close: () => void; children: ReactNode }) {
  const [opener] = useState(() => document.activeElement)
  useEffect(
    () => () => {
      if (document.activeElement === document.body && opener instanceof HTMLElement) opener.focus()
    },
    [opener],
  )
  useEffect(() => {
    const hear = (event: KeyboardEvent) => event.key === "Escape" && !event.defaultPrevented && close()
    window.addEventListener("keydown", hear)
    return () => window.removeEventListener("keydown", hear)
  }, [close])

  return (
    <aside className="panel" aria-label={title}>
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

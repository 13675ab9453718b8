import { type KeyboardEvent, useLayoutEffect, useRef } from "react"

import type { FileEntry } from "../../backend"
import { useKeyboardAfter } from "../../ui/keyboard"

/** Stands for a line break in a name, as the field has only one line. */
const lineEnd = "␤"

interface NameFieldProps {
  entry: FileEntry
  /** Receives the new name, or the old one if nothing is to change. Returns whether the name is accepted. */
  done: (name: string) => boolean
}

/** Renames an entry in its row. The extension isn't selected. */
export function NameField({ entry: { name, isDir }, done }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const ended = useRef(false)
  useKeyboardAfter()
  useLayoutEffect(() => {
    const dot = isDir ? -1 : name.lastIndexOf(".")
    field.current!.focus()
    field.current!.scrollIntoView({ block: "nearest" }) // the user may have scrolled away from its row
    field.current!.setSelectionRange(0, dot > 0 ? dot : name.length)
  }, [])

  const shown = name.replaceAll("\n", lineEnd)
  const end = (written: string) => {
    if (ended.current) return
    ended.current = true // accepting the name may move the focus, which calls this again
    ended.current = done(name.includes("\n") ? written.replaceAll(lineEnd, "\n") : written)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation() // no shortcuts while typing
    if (event.key === "Enter") end(field.current!.value)
    else if (event.key === "Escape") end(shown)
    else return
    event.preventDefault()
  }
  return (
    <input
      ref={field}
      className="name"
      aria-label={name ? "New name" : isDir ? "Folder name" : "File name"}
      defaultValue={shown}
      spellCheck={false}
      onKeyDown={onKeyDown}
      onMouseDown={(event) => event.stopPropagation()}
      onBlur={() => {
        end(field.current!.value)
        end(shown)
      }}
    />
  )
}

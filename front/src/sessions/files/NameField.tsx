import { type KeyboardEvent, useLayoutEffect, useRef } from "react"

import type { FileEntry } from "../../backend"
import { useKeyboardAfter } from "../../ui/keyboard"

/** A field has only one line, but names may have several. */
const lineEnd = "␤"

interface NameFieldProps {
  entry: FileEntry
  /** Gets the name that shall be; the old one if nothing shall change. Says whether that can be. */
  done: (name: string) => boolean
}

/** Changes a name in its place. What comes after the last dot isn't selected. */
export function NameField({ entry: { name, isDir }, done }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null)
  const ended = useRef(false)
  useKeyboardAfter()
  useLayoutEffect(() => {
    const dot = isDir ? -1 : name.lastIndexOf(".")
    field.current!.focus()
    field.current!.setSelectionRange(0, dot > 0 ? dot : name.length)
  }, [])

  const shown = name.replaceAll("\n", lineEnd)
  const end = (written: string) => {
    if (ended.current) return
    ended.current = true // taking it may take the focus
    ended.current = done(name.includes("\n") ? written.replaceAll(lineEnd, "\n") : written)
  }
  const hear = (event: KeyboardEvent) => {
    event.stopPropagation() // all keys are for the text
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
      onKeyDown={hear}
      onMouseDown={(event) => event.stopPropagation()}
      onBlur={() => {
        end(field.current!.value)
        end(shown)
      }}
    />
  )
}

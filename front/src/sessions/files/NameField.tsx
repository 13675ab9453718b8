import { type KeyboardEvent, useLayoutEffect, useRef } from "react"

import type { FileEntry } from "../../backend"
import { ownsKeyboard, useKeyboardAfter } from "../../ui/keyboard"
import { useAnswer } from "../../ui/useAnswer"

/** Stands for a line break in a name, as the field has only one line. */
const lineEnd = "␤"

interface NameFieldProps {
  /** What the user types stays with it while its tab isn't shown. */
  entry: FileEntry
  /** Receives the new name, or the old one if nothing is to change. Returns whether the name is accepted. */
  done: (name: string) => boolean
}

/** Renames an entry in its row. The extension isn't selected. */
export function NameField({ entry, done }: NameFieldProps) {
  const { name, isDir } = entry
  const shown = name.replaceAll("\n", lineEnd)
  const [written, setWritten] = useAnswer("name", shown, entry)
  const field = useRef<HTMLInputElement>(null)
  const ended = useRef(false)
  useKeyboardAfter()
  useLayoutEffect(() => {
    field.current!.focus()
    field.current!.scrollIntoView({ block: "nearest" }) // the user may have scrolled away from its row
    if (written !== shown) return
    const dot = isDir ? -1 : name.lastIndexOf(".")
    field.current!.setSelectionRange(0, dot > 0 ? dot : name.length)
  }, [])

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
      value={written}
      spellCheck={false}
      onChange={(event) => setWritten(event.target.value)}
      onKeyDown={onKeyDown}
      onMouseDown={(event) => event.stopPropagation()}
      onBlur={() => {
        end(field.current!.value)
        end(shown)
      }}
      {...ownsKeyboard}
    />
  )
}

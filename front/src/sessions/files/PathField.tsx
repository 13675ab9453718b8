import { type KeyboardEvent, useEffect, useRef, useState } from "react"

import { giveKeyboard } from "../../ui/keyboard"
import { withTilde } from "../../ui/paths"
import type { FileList } from "./fileList"
import { exactPath, resolvePath, shownPath } from "./typedPath"

interface PathFieldProps {
  folder: FileList
  /** Whether the files can't be reached yet. The list goes to the typed path once they can. */
  isAway: boolean
  label: string
}

/** Shows the path of a list. Typing another path goes there; if it can't be opened, the text stays so that the user can
 *  correct it. */
export function PathField({ folder, isAway, label }: PathFieldProps) {
  const { path, wanted, home } = folder.use()
  const [typed, setTyped] = useState<string | null>(null)
  const [going, setGoing] = useState(false)
  const exact = withTilde(path ?? "", home)
  // Scrolls to the end of a long path, to show the current folder.
  const field = useRef<HTMLInputElement>(null)
  const [isCut, setIsCut] = useState(false)
  const showEnd = () => {
    if (!field.current) return
    field.current.scrollLeft = field.current.scrollWidth
    setIsCut(field.current.scrollLeft > 0)
  }
  useEffect(() => {
    const resized = new ResizeObserver(showEnd)
    resized.observe(field.current!)
    return () => resized.disconnect()
  }, [exact])

  const go = (typed: string) => {
    const wanted = exactPath(typed.trim(), exact)
    if (!isAway) return folder.goToTyped(resolvePath(wanted, path ?? "/", home))
    folder.use.setState({ wanted })
    return true
  }
  const onKeyDown = async (event: KeyboardEvent) => {
    if (event.key === "Escape") {
      folder.stay()
      folder.use.setState({ problem: null, wanted: null })
      giveKeyboard()
    } else if (event.key === "Enter") {
      setGoing(true)
      const isThere = typed === null || (await go(typed))
      if (isThere && document.activeElement === field.current) giveKeyboard()
      setGoing(false)
    } else return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <>
      {isCut && <span className="mono cut-path">…</span>}
      <input
        ref={field}
        className="mono"
        data-path
        aria-busy={going}
        aria-label={label}
        spellCheck={false}
        value={typed ?? wanted ?? shownPath(exact)}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={onKeyDown}
        onBlur={() => {
          setTyped(null)
          setTimeout(showEnd) // the web view scrolls to the start first
        }}
      />
    </>
  )
}

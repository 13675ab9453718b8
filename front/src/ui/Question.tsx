import { type ReactNode, createContext, useCallback, useContext } from "react"

import { useActions } from "./actions"
import { type Answers, Buttons } from "./Form"
import { enterQuestion, giveKeyboard, keepTabInside, ownsKeyboard, useKeyboardAfter } from "./keyboard"
import { type StateName, State } from "./State"
import { guard } from "./surprise"
import { plain } from "./text"
import { useAction } from "./useAction"
import "./Question.css"

interface QuestionProps extends Answers {
  title: string
  state?: StateName
  /** It's about a danger, and is red. */
  warns?: boolean
  /** Whether it's about what the user is doing now. Only then it takes the keyboard. */
  here?: boolean
  /** It comes by itself, maybe while somebody types. */
  cameByItself?: boolean
  children?: ReactNode
}

/** What is asked, for as long as it waits for an answer. */
export const Asked = createContext<object | null>(null)
/** Who comes back to a question isn't surprised by it. */
const seen = new WeakSet<object>()

const later = { label: "Answer later", keys: "Escape", act: giveKeyboard }

/** Everything that vostel asks looks like this. The main answer is the safe one, or the one that the fields are for.
 *  Keys press the answers that name them. */
export function Question({
  title,
  state,
  warns,
  here = true,
  cameByItself,
  children,
  ...answers
}: QuestionProps) {
  const { run, sends, error } = useAction()
  const actions = useActions(() => {
    const { main, others = [], apart, danger } = answers
    // Who was called away from their work finds back to it, and the question stays.
    return [[main, ...others, apart, danger], [!here && later]]
  })
  const asked = useContext(Asked)
  const before = useKeyboardAfter()
  const frame = useCallback((element: HTMLFormElement) => {
    const isKnown = !!asked && seen.has(asked)
    if (asked) seen.add(asked)
    const stops = [actions(element), isKnown ? undefined : guard(element, cameByItself)]
    if (here) {
      before.current = document.activeElement as HTMLElement | null
      enterQuestion(element)
    }
    return () => stops.forEach((stop) => stop?.())
  }, [])
  return (
    <form
      ref={frame}
      role="alertdialog"
      aria-label={title}
      className={`question on-top ${warns ? "warns" : ""}`}
      onKeyDown={keepTabInside}
      {...sends(answers.main)}
      {...(here && ownsKeyboard)}
    >
      <h1>
        {state && <State is={state} />}
        {plain(title)}
      </h1>
      {children}
      {error && <p role="alert">{error}</p>}
      {!here && <small className="call">Press Ctrl+Shift+A to answer</small>}
      <Buttons {...answers} run={run} />
    </form>
  )
}

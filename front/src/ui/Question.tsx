import { type ReactNode, createContext, useCallback, useContext, useRef } from "react"

import { type Actions, useActions } from "./actions"
import { type Answers, Buttons } from "./Form"
import { ignoreSecondPress, loseKeys, strikeIn } from "./heldKeys"
import { enterQuestion, giveKeyboard, keepTabInside, ownsKeyboard, useKeyboardAfter } from "./keyboard"
import { useDescription } from "./screenReader"
import { type StateName, State } from "./State"
import { guard, surprise } from "./surprise"
import { plain } from "./text"
import { useAction } from "./useAction"
import "./Question.css"

interface QuestionProps extends Answers {
  title: string
  state?: StateName
  /** Whether the question warns of a danger. It's then shown in red. */
  warns?: boolean
  /** Whether the question appears without an action of the user, who may be typing. */
  cameByItself?: boolean
  /** Whether text that the user types without having noticed the question still goes to the field that had the focus, if
   *  that is in the same pane. */
  letsTypeOn?: boolean
  children?: ReactNode
}

interface AskedQuestion {
  /** Identifies it until it's answered. */
  question: object | null
  /** Only a question about what the user is currently doing takes the focus. */
  takesFocus: boolean
}
export const Asked = createContext<AskedQuestion>({ question: null, takesFocus: true })
/** Questions that have been shown before. The user knows that they are there. */
const seen = new WeakSet<object>()

const later = { label: "Answer later", keys: "Escape", act: giveKeyboard }

/** All questions to the user have this form. The main answer is the safe one, or the one that submits the fields. Each
 *  answer can have a key. */
export function Question(props: QuestionProps) {
  const { title, state, warns, cameByItself, letsTypeOn, children, ...given } = props
  const { question, takesFocus } = useContext(Asked)
  const { run, sends, error } = useAction()
  // Whether the question closes now because the user has answered it.
  const answered = useRef(false)
  const noted = <Some extends Actions[number]>(action: Some) =>
    action && {
      ...action,
      async act() {
        answered.current = true
        ignoreSecondPress()
        try {
          await action.act()
        } finally {
          setTimeout(() => (answered.current = false), surprise)
        }
      },
    }
  // The line keeps its place, because a press on a button brings the focus, and the release must still meet the button.
  const calls = useRef(false)
  calls.current ||= !takesFocus
  const answers = {
    main: noted(given.main),
    others: given.others?.map(noted),
    apart: noted(given.apart),
    danger: noted(given.danger),
  }
  const actions = useActions(() => {
    const { main, others = [], apart, danger } = answers
    // Returns to the user's work and leaves the question open.
    return [[main, ...others, apart, danger], [!takesFocus && later]]
  })
  const before = useKeyboardAfter()
  const form = useRef<HTMLFormElement>(null)
  const frame = useCallback((element: HTMLFormElement) => {
    form.current = element
    const isKnown = !!question && seen.has(question)
    if (question) seen.add(question)
    const typeOn = (event: KeyboardEvent) => {
      const field = before.current
      if (element.closest("[data-pane]")?.contains(field)) strikeIn(field!, event)
    }
    const missed = letsTypeOn ? typeOn : undefined
    const stops = [actions(element), guard(element, { cameByItself, isKnown, missed })]
    if (takesFocus) {
      before.current = document.activeElement as HTMLElement | null
      enterQuestion(element)
    }
    return () => {
      stops.forEach((stop) => stop?.())
      if (!answered.current && element.contains(document.activeElement)) loseKeys()
    }
  }, [])
  useDescription(form)
  return (
    <form
      ref={frame}
      role="alertdialog"
      aria-label={title}
      className={`question on-top ${warns ? "warns" : ""}`}
      onKeyDown={keepTabInside}
      {...sends(answers.main)}
      {...(takesFocus && ownsKeyboard)}
    >
      <h1>
        {state && <State is={state} />}
        {plain(title)}
      </h1>
      {children}
      {error && <p role="alert">{error}</p>}
      {calls.current && (
        <small className="call" style={{ visibility: takesFocus ? "hidden" : "visible" }}>
          Press Ctrl+Shift+A to answer
        </small>
      )}
      <Buttons {...answers} run={run} />
    </form>
  )
}

import type { ReactNode } from "react"
import { create } from "zustand"

import { Asked, Question } from "./Question"
import type { StateName } from "./State"
import type { Action } from "./actions"
import { answers } from "./answers"
import { until } from "./stores"

/** A question that waits for the user's answer. */
export interface OpenQuestion {
  id: string
  /** The id of the pane that the question is about. "page" covers the page, for questions about the user's last action.
   *  "corner" is for all others, and doesn't take the focus. */
  place: string
  show: () => ReactNode
}

/** All open questions, oldest first. */
export const useQuestions = create<{ questions: readonly OpenQuestion[] }>(() => ({ questions: [] }))

// There may be a password in it, and React keeps a question for a while after it has closed.
useQuestions.subscribe(({ questions }, before) => {
  for (const question of before.questions) if (!questions.includes(question)) answers.delete(question)
})

const others = (id: string) => useQuestions.getState().questions.filter((question) => question.id !== id)

/** Shows a question, in place of the one with the same id. Resolves once it has closed, with or without an answer. */
export function openQuestion(question: OpenQuestion): Promise<void> {
  useQuestions.setState({ questions: [...others(question.id), question] })
  return until(useQuestions, ({ questions }) => !questions.includes(question))
}

export const closeQuestion = (id: string) => useQuestions.setState({ questions: others(id) })

/** Closes the questions about a pane, and those below the rows of its lists. */
export const closeQuestionsOf = (pane: string) =>
  useQuestions.setState(({ questions }) => ({
    questions: questions.filter(({ place }) => place !== pane && !place.startsWith(`${pane}-`)),
  }))

interface QuestionsProps {
  place: string
  /** Whether they are about what the user is currently doing. */
  takesFocus?: boolean
}

/** Shows the questions of one place. */
export function Questions({ place, takesFocus = true }: QuestionsProps) {
  const { questions } = useQuestions()
  const ours = questions.filter((question) => question.place === place)
  if (!ours.length) return null
  return (
    <div className="questions on-top" data-place={place} data-takes-focus={takesFocus}>
      {ours.map((question) => (
        <Asked key={question.id} value={{ question, takesFocus }}>
          {question.show()}
        </Asked>
      ))}
    </div>
  )
}

interface Wanted {
  title: string
  fields: ReactNode
  save: () => Promise<unknown>
  /** The label of the button, if not "Save". */
  yes?: string
}

/** Asks the user to fill in some fields. The question stays open until they are saved, or the user cancels. */
export function askToSave({ title, fields, save, yes = "Save" }: Wanted) {
  const close = () => closeQuestion(title)
  openQuestion({
    id: title,
    place: "page",
    show: () => (
      <Question
        title={title}
        main={{ label: yes, act: () => save().then(close) }}
        others={[{ label: "Cancel", keys: "Escape", act: close }]}
      >
        {fields}
      </Question>
    ),
  })
}

interface News {
  title: string
  text: ReactNode
  state?: StateName
}

/** Shows a message. Resolves once the user has closed it. */
export function showMessage({ title, text, state }: News): Promise<void> {
  const done = () => closeQuestion(title)
  return openQuestion({
    id: title,
    place: "page",
    show: () => (
      <Question title={title} {...(state && { state })} main={{ label: "OK", keys: "Escape", act: done }}>
        <p className="quiet">{text}</p>
      </Question>
    ),
  })
}

/** Runs what the user has chosen from a menu or with a key. Tells the user if it fails, as no form is there to show the
 *  reason. */
export async function perform({ label, act }: Pick<Action, "label" | "act">) {
  try {
    await act()
  } catch (reason) {
    await showMessage({ title: `“${label.replace("…", "")}” failed`, text: String(reason) })
  }
}

export interface Doubt {
  title: string
  text?: string
  /** The label of the button for what can't be undone. */
  yes: string
  no?: string
  /** A way to continue without losing anything. `act` returns whether it has succeeded. */
  safely?: { label: string; act: () => Promise<boolean> } | false
}

/** Answers the open question with a title. */
const doubts = new Map<string, (sure: boolean) => void>()

/** Closes the question with this title, if it's open, as if the user had cancelled. */
export const decline = (title: string) => doubts.get(title)?.(false)

/** Asks before an action that can't be undone. The focus is on "Cancel". Asking again replaces the open question, which
 *  counts as declined. */
export function ask({ title, text, yes, no = "Cancel", safely }: Doubt): Promise<boolean> {
  decline(title)
  return new Promise((resolve) => {
    const id = crypto.randomUUID()
    const answer = (sure: boolean | Promise<boolean>) => {
      doubts.delete(title)
      closeQuestion(id)
      resolve(sure)
    }
    doubts.set(title, answer)
    openQuestion({
      id,
      place: "page",
      show: () => (
        <Question
          title={title}
          main={{ label: no, keys: "Escape", act: () => answer(false) }}
          others={safely ? [{ label: safely.label, act: () => answer(safely.act()) }] : []}
          danger={{ label: yes, act: () => answer(true) }}
        >
          {text && <p className="quiet">{text}</p>}
        </Question>
      ),
    })
  })
}

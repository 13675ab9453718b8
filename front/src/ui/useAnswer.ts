import { useContext, useLayoutEffect, useState } from "react"

import { Asked } from "./Question"

/** What the user has entered in open questions, by the names of their fields. */
const answers = new WeakMap<object, Map<string, unknown>>()

/** The value of a question's field. It stays while the question's tab isn't shown. */
export function useAnswer<Value>(field: string, begin: Value | (() => Value)) {
  const { question } = useContext(Asked)
  const before = question && answers.get(question)
  const [value, setValue] = useState<Value>(before?.has(field) ? (before.get(field) as Value) : begin)
  useLayoutEffect(() => {
    if (question) answers.set(question, new Map(answers.get(question)).set(field, value))
  }, [question, field, value])
  return [value, setValue] as const
}

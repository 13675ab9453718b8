import { useContext, useLayoutEffect, useState } from "react"

import { answers } from "./answers"
import { PanelInputContext } from "./pagePanel"
import { Asked } from "./Question"

/** The value of a field in a question or panel, or of something else that is being edited. It stays while that isn't
 *  shown. */
export function useAnswer<Value>(field: string, begin: Value | (() => Value), edited?: object) {
  const { question } = useContext(Asked)
  const input = useContext(PanelInputContext)
  const owner = edited ?? question ?? input
  const before = owner && answers.get(owner)
  const [value, setValue] = useState<Value>(before?.has(field) ? (before.get(field) as Value) : begin)
  useLayoutEffect(() => {
    if (owner) answers.set(owner, new Map(answers.get(owner)).set(field, value))
  }, [owner, field, value])
  return [value, setValue] as const
}

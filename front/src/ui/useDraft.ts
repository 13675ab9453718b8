import { useEffect } from "react"

import { useAction } from "./useAction"
import { useAnswer } from "./useAnswer"

/** The values of an editor's fields. Those that aren't known when it opens are loaded with `rest`. */
export function useDraft<Draft extends object>(begin: Draft, rest?: () => Promise<Partial<Draft>>) {
  const [draft, setDraft] = useAnswer("draft", begin)
  const [isWhole, setWhole] = useAnswer("isWhole", !rest)
  const { run, error } = useAction()
  const change = (change: Partial<Draft>) => setDraft((draft) => ({ ...draft, ...change }))
  const load = async () => {
    change(await rest!())
    setWhole(true)
  }
  useEffect(() => {
    if (!isWhole) run(load)
  }, [])
  return { draft, change, error }
}

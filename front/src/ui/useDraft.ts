import { useEffect, useState } from "react"

import { useAction } from "./useAction"

/** The values of an editor's fields. Those that aren't known when it opens are loaded with `rest`. */
export function useDraft<Draft extends object>(begin: Draft, rest?: () => Promise<Partial<Draft>>) {
  const [draft, setDraft] = useState(begin)
  const { run, error } = useAction()
  const change = (change: Partial<Draft>) => setDraft((draft) => ({ ...draft, ...change }))
  useEffect(() => {
    if (rest) run(async () => change(await rest()))
  }, [])
  return { draft, change, error }
}

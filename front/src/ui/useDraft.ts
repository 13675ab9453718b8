import { useEffect, useState } from "react"

import { useAction } from "./useAction"

/** What an editor's fields hold. What isn't known when it opens comes later, from `rest`. */
export function useDraft<Draft extends object>(begin: Draft, rest?: () => Promise<Partial<Draft>>) {
  const [draft, setDraft] = useState(begin)
  const { run, error } = useAction()
  const change = (change: Partial<Draft>) => setDraft((draft) => ({ ...draft, ...change }))
  useEffect(() => {
    if (rest) run(async () => change(await rest()))
  }, [])
  return { draft, change, error }
}

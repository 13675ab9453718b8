import type { StoreApi } from "zustand"

type Readable<State> = Pick<StoreApi<State>, "getState" | "subscribe">

/** Looks at what a store holds, now and whenever it has changed, until the function that it gives is called. */
export function watch<State>(store: Readable<State>, look: (state: State) => unknown): () => void {
  look(store.getState())
  return store.subscribe((state) => look(state))
}

/** Waits until what a store holds passes a test. */
export const until = <State>(store: Readable<State>, test: (state: State) => boolean) =>
  new Promise<void>((resolve) => {
    const look = (state: State) => {
      if (!test(state)) return
      stop()
      resolve()
    }
    const stop = store.subscribe(look)
    look(store.getState())
  })

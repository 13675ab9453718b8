import type { StoreApi } from "zustand"

type Readable<State> = Pick<StoreApi<State>, "getState" | "subscribe">

/** Calls the listener with the store's state now and after each change, until the returned function is called. */
export function watch<State>(store: Readable<State>, listener: (state: State) => unknown): () => void {
  listener(store.getState())
  return store.subscribe((state) => listener(state))
}

/** Waits until the store's state passes a test. */
export const until = <State>(store: Readable<State>, test: (state: State) => boolean) =>
  new Promise<void>((resolve) => {
    const check = (state: State) => {
      if (!test(state)) return
      stop()
      resolve()
    }
    const stop = store.subscribe(check)
    check(store.getState())
  })

import { create } from "zustand"

/** A value that all windows share, and that is still there after a restart. */
export function shared<Value>(key: string, otherwise: Value) {
  const name = `vostel-${key}`
  const read = (): Value => JSON.parse(globalThis.localStorage?.getItem(name) ?? "null") ?? otherwise
  const use = create<{ value: Value }>(() => ({ value: read() }))
  globalThis.window?.addEventListener?.("storage", (event) => {
    if (event.key === name) use.setState({ value: read() })
  })
  const set = (value: Value) => {
    globalThis.localStorage?.setItem(name, JSON.stringify(value))
    use.setState({ value })
  }
  /** Changes what counts as long as the user hasn't chosen a value. */
  const assume = (value: Value) => {
    otherwise = value
    use.setState({ value: read() })
  }
  return { use, set, assume }
}

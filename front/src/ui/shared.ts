import { create } from "zustand"

/** Something that all windows share and that stays until the next start. */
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
  return { use, set }
}

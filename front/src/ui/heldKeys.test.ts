import { expect, test, vi } from "vitest"

import { holdKey, holdKeys } from "./heldKeys"

class Stroke extends Event {
  readonly key: string
  constructor(type: string, init: KeyboardEventInit) {
    super(type)
    this.key = init.key!
  }
}

test("held keys wait for the latest change of tab, and are discarded if it fails", async () => {
  vi.useFakeTimers()
  const struck: string[] = []
  const dispatchEvent = ({ type, key }: Stroke) => void (type === "keydown" && struck.push(key))
  vi.stubGlobal("KeyboardEvent", Stroke)
  vi.stubGlobal("document", { activeElement: { dispatchEvent } })
  const hold = (key: string) => {
    const event = { key, isTrusted: true, preventDefault() {}, stopImmediatePropagation() {} }
    holdKey(event as unknown as KeyboardEvent)
  }

  holdKeys(Promise.resolve())
  await vi.advanceTimersByTimeAsync(4900)
  let arrive = () => {}
  holdKeys(new Promise<void>((resolve) => (arrive = resolve)))
  hold("w")
  await vi.advanceTimersByTimeAsync(200)
  expect(struck).toEqual([])
  arrive()
  await vi.advanceTimersByTimeAsync(1)
  expect(struck).toEqual(["w"])

  holdKeys(new Promise(() => {}))
  hold("x")
  await vi.advanceTimersByTimeAsync(5001)
  expect(struck).toEqual(["w"]) // the navigation failed
})

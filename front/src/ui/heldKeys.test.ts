import { expect, test, vi } from "vitest"

import {
  countKey,
  holdKey,
  holdKeys,
  ignoreSecondPress,
  notePress,
  noteReturn,
  overtakenKeys,
} from "./heldKeys"
import { followPointer } from "./pointer"

class Stroke extends Event {
  readonly key: string
  constructor(type: string, init: KeyboardEventInit) {
    super(type)
    this.key = init.key!
  }
}

test("a key that is held down doesn't go on in what it has opened, unless it moves the focus", () => {
  const taken = (key: string, repeat: boolean) => {
    const stopImmediatePropagation = vi.fn()
    const event = {
      key,
      repeat,
      isTrusted: true,
      timeStamp: 1e9,
      preventDefault() {},
      stopImmediatePropagation,
    }
    holdKey(event as unknown as KeyboardEvent)
    return stopImmediatePropagation.mock.calls.length > 0
  }
  for (const [key, stays] of [
    ["Enter", true],
    ["x", true],
    ["Tab", false],
    ["ArrowDown", false],
  ] as const) {
    vi.stubGlobal("document", { activeElement: {} })
    expect(taken(key, false)).toBe(false)
    expect(taken(key, true)).toBe(false)
    vi.stubGlobal("document", { activeElement: {} })
    expect(taken(key, true), key).toBe(stays)
  }
})

test("the next press of a key that was released in another window is no repetition", () => {
  vi.stubGlobal("document", { activeElement: {} })
  const repeats = (timeStamp: number) => {
    const ignored = { preventDefault() {}, stopImmediatePropagation() {} }
    const event = { key: "Enter", repeat: true, isTrusted: true, timeStamp, ...ignored }
    holdKey(event as unknown as KeyboardEvent)
    return event.repeat
  }
  noteReturn({ timeStamp: 1e9 } as Event)
  expect(repeats(1e9 + 2000)).toBe(false)
  expect(repeats(1e9 + 2030)).toBe(true)
  noteReturn({ timeStamp: 2e9 } as Event)
  expect(repeats(2e9 + 30)).toBe(true) // has been held down all the time
  expect(repeats(2e9 + 2000)).toBe(true)
})

test("a second Enter doesn't follow the one that has answered a question", () => {
  vi.stubGlobal("document", { activeElement: {} })
  const taken = (key: string) => {
    const stopImmediatePropagation = vi.fn()
    const event = {
      key,
      isTrusted: true,
      timeStamp: performance.now(),
      preventDefault() {},
      stopImmediatePropagation,
    }
    holdKey(event as unknown as KeyboardEvent)
    return stopImmediatePropagation.mock.calls.length > 0
  }
  const answer = () => {
    taken("Enter")
    ignoreSecondPress()
  }
  answer()
  expect(taken("Enter")).toBe(true)
  answer()
  expect(taken("l")).toBe(false)
  expect(taken("Enter")).toBe(false) // runs what was typed since
  notePress({ timeStamp: performance.now() } as MouseEvent)
  ignoreSecondPress()
  expect(taken("Enter")).toBe(false) // runs what was pasted with the mouse
})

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

test("Escape ends a drag that has just changed the tab", () => {
  vi.stubGlobal("window", new EventTarget())
  const stopImmediatePropagation = vi.fn()
  const press = { key: "Escape", isTrusted: true, preventDefault() {}, stopImmediatePropagation }
  holdKeys(new Promise(() => {}))
  const stop = followPointer({ move() {}, giveUp() {} })
  holdKey(press as unknown as KeyboardEvent)
  expect(stopImmediatePropagation).not.toBeCalled()
  stop()
  holdKey(press as unknown as KeyboardEvent)
  expect(stopImmediatePropagation).toBeCalled()
})

test("no overtaken key is missed if a response comes in the middle of a key's event", async () => {
  vi.useRealTimers()
  vi.stubGlobal("document", { activeElement: {} })
  notePress({ timeStamp: 1 } as MouseEvent)
  const waiting = [..."same"]
  let inEvent = false
  // Like the web view, this delivers the next key before its response, but only once the last key's event has ended.
  const invoke = async () => {
    if (inEvent || !waiting.length) return
    waiting.shift()
    countKey({ timeStamp: 0 } as KeyboardEvent)
    inEvent = true
    setTimeout(() => (inEvent = false))
  }
  vi.stubGlobal("window", { __VOSTEL__: { invoke } })
  await overtakenKeys()
  expect(waiting).toEqual([])
})

test("after a key, nothing waits for others that a click may have overtaken", async () => {
  vi.stubGlobal("document", { activeElement: {} })
  const invoke = vi.fn()
  vi.stubGlobal("window", { __VOSTEL__: { invoke } })
  const event = { key: "Enter", isTrusted: true, preventDefault() {}, stopImmediatePropagation() {} }
  holdKey(event as unknown as KeyboardEvent)
  await overtakenKeys()
  expect(invoke).not.toHaveBeenCalled()
})

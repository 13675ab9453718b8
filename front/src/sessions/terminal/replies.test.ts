import { expect, test } from "vitest"

import { Replies } from "./replies"

test("replies to one piece of output go together, and few are on their way at a time", async () => {
  const sent: string[] = []
  let arrive = () => {}
  const replies = new Replies((text) => {
    sent.push(text)
    return new Promise<void>((resolve) => (arrive = resolve))
  })
  const print = async (queries: number) => {
    for (let query = 0; query < queries; ++query) replies.add("\x1b[?1;2c")
    await Promise.resolve()
  }
  await print(2)
  expect(sent).toEqual(["\x1b[?1;2c\x1b[?1;2c"])
  await print(100_000)
  await print(100_000)
  expect(sent).toHaveLength(2)
  expect(sent.join("").length).toBeLessThan(5000)

  arrive()
  await Promise.resolve()
  await print(1)
  expect(sent[2]).toBe("\x1b[?1;2c")
})

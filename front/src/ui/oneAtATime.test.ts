import { expect, test } from "vitest"

import { oneAtATime } from "./oneAtATime"

test("calls during a run cause one more run, and a failed run doesn't prevent the next", async () => {
  const ends: (() => void)[] = []
  const want = oneAtATime(() => new Promise<void>((resolve) => ends.push(resolve)))
  const done = want()
  want()
  want()
  expect(ends).toHaveLength(1)
  ends[0]!()
  await expect.poll(() => ends.length).toBe(2)
  ends[1]!()
  await done
  expect(ends).toHaveLength(2)

  let tries = 0
  const fail = oneAtATime(async () => {
    if (!tries++) throw "Not now."
  })
  await expect(fail()).rejects.toBe("Not now.")
  await fail()
  expect(tries).toBe(2)
})

import { expect, test } from "vitest"

import { allTo, modeOf, noChange, press, shared } from "./modes"

test("a press on a permission changes only that one in each file", () => {
  const modes = ["rw-r--r--", "rwxrwx---", "rw-------"].map(modeOf)
  const groupWrites = 0o020
  const given = press(modes, noChange, groupWrites)
  expect(given).toEqual({ mask: 0o020, mode: 0o020 })
  expect(shared(modes, given)).toEqual({ all: 0o620, any: 0o774 })
  const taken = press(modes, given, groupWrites)
  expect(taken).toEqual({ mask: 0o020, mode: 0 })
  expect(press(modes, taken, groupWrites)).toEqual(noChange)

  const same = press([0o644, 0o644], noChange, 0o400)
  expect(same).toEqual({ mask: 0o400, mode: 0 })
  expect(press([0o644, 0o644], same, 0o400)).toEqual({ mask: 0o400, mode: 0o400 })
  expect(press(modes, allTo(0o644), 0o001)).toEqual({ mask: 0o777, mode: 0o645 })
})

import { expect, test } from "vitest"

import { answers } from "./answers"
import { closeQuestion, openQuestion } from "./questions"

test("what was typed in a question isn’t kept once that has closed, but while others open and close", () => {
  const question = { id: "root", place: "page", show: () => null }
  openQuestion(question)
  answers.set(question, new Map([["password", "secret"]]))
  openQuestion({ ...question, id: "another" })
  closeQuestion("another")
  expect(answers.has(question)).toBe(true)
  closeQuestion("root")
  expect(answers.has(question)).toBe(false)
})

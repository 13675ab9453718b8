import type { ReactElement } from "react"
import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import { useQuestions } from "../../ui/questions"
import { useHosts } from "../../vault/hosts/store"
import { askWhatHelps } from "./askWhatHelps"
import { followConnection, useProgress } from "./connection"

declare const standIn: { emit: (event: string, payload: unknown) => void }

test("the question about a host key closes with its answer, but not the next one", async () => {
  const stop = followConnection({ id: "pane", hostId: "mail" }, "way")
  const ask = () => {
    standIn.emit("ssh-fingerprint-mismatch-way", { connectionId: "way" })
    return useQuestions.getState().questions[0]!.show() as ReactElement<{
      answer: (accept: boolean) => Promise<void>
    }>
  }
  const first = ask()
  const second = ask()
  await first.props.answer(true)
  expect(useQuestions.getState().questions).toHaveLength(1)
  await second.props.answer(true)
  expect(useQuestions.getState().questions).toEqual([])
  stop()
})

test("a host key that is trusted in one pane is trusted in all that ask about it", async () => {
  const panes = ["one", "two", "three"]
  const stops = panes.map((id) => followConnection({ id, hostId: "mail" }, id))
  for (const [index, id] of panes.entries()) {
    const actualFingerprint = index < 2 ? "SHA256:first" : "SHA256:other"
    standIn.emit(`ssh-fingerprint-mismatch-${id}`, { questionId: id, hostId: "mail", actualFingerprint })
  }
  const [first] = useQuestions.getState().questions
  const { props } = first!.show() as ReactElement<{ answer: (accept: boolean) => Promise<void> }>
  await props.answer(true)
  expect(useQuestions.getState().questions.map(({ place }) => place)).toEqual(["three"])
  stops.forEach((stop) => stop())
})

test("a session's question is open in each pane that connects it, also after the first has closed", () => {
  const places = () => useQuestions.getState().questions.map(({ place }) => place)
  const stopList = followConnection({ id: "list", hostId: "mail" }, "way")
  standIn.emit("ssh-fingerprint-mismatch-way", { connectionId: "way" })
  const stopEditor = followConnection({ id: "editor", hostId: "mail" }, "way")
  expect(places()).toEqual(["list", "editor"])
  stopList()
  expect(places()).toEqual(["editor"])
  stopEditor()
  expect(places()).toEqual([])
})

test("a host that waits for Enter gets it once the user allows it", async () => {
  const invoke = vi.spyOn(window.__VOSTEL__, "invoke")
  const stop = followConnection({ id: "pane", hostId: "mail" }, "way")
  const say = (message: string, questionId?: string) =>
    standIn.emit("ssh-host-message", {
      connectionId: "way",
      hostId: "mail",
      hostName: "mail",
      message,
      questionId,
    })
  say("Welcome.")
  expect(useQuestions.getState().questions).toEqual([])
  say("Visit https://login.example.com and press Enter.", "7")
  const { props } = useQuestions.getState().questions[0]!.show() as ReactElement<{
    messages: object[]
    answer: (accept: boolean) => Promise<void>
  }>
  expect(props.messages).toHaveLength(2)
  await props.answer(true)
  const answer = { connectionId: "way", questionId: "7", accept: true }
  expect(invoke).toHaveBeenLastCalledWith("ssh_confirm_fingerprint", answer)
  expect(useQuestions.getState().questions).toEqual([])
  stop()
})

test("a rejected sign-in asks for the missing secret, and the question closes with its answer", () => {
  const host = { id: "mail", name: "mail", host: "mail", port: 22, username: "me", createdAt: 0 }
  const rest = { authType: "password", folderId: null, lastUsedAt: null } as const
  useHosts.setState({ hosts: new Map([["mail", { ...host, ...rest }]]) })
  const connect = vi.fn()
  const giveUp = vi.fn()
  const refusal = {
    connectionId: "way",
    hostId: "mail",
    why: "Authentication failed",
    kind: "other",
    connect,
    giveUp,
  } as const
  const refuse = () => askWhatHelps({ ...refusal, id: "pane", place: "pane" })

  const stop = followConnection({ id: "pane", hostId: "mail" }, "way")
  const message = "Your account has expired."
  const wanted = { connectionId: "way", hostId: "mail", secret: "password", keyId: null, message }
  standIn.emit("ssh-secret-wanted", wanted)
  refuse()
  stop()
  const [question] = useQuestions.getState().questions
  const { props } = question!.show() as ReactElement<typeof refusal & { message: string }>
  expect(props.message).toBe(message)
  props.connect()
  expect(connect).toHaveBeenCalledOnce()
  expect(useQuestions.getState().questions).toEqual([])

  expect(useProgress.getState()).toEqual({}) // the secret that was asked for is forgotten
  refuse()
  expect(giveUp).toHaveBeenCalledExactlyOnceWith("Authentication failed")

  useHosts.setState({ hosts: new Map(), loading: false })
  refuse()
  expect(giveUp).toHaveBeenLastCalledWith("This host no longer exists.")
})

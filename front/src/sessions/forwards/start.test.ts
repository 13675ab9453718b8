import type { ReactElement } from "react"
import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import { useQuestions } from "../../ui/questions"
import { useHosts } from "../../vault/hosts/store"
import { useKeys } from "../../vault/keys/store"
import { start } from "./start"

declare const standIn: { emit: (event: string, payload: unknown) => void }

test("a port forward keeps the chosen identity when it has asked for its password", async () => {
  const host = { id: "db", name: "db", host: "db", port: 22, username: "root", createdAt: 0 }
  const rest = { authType: "password", folderId: null, lastUsedAt: null } as const
  useHosts.setState({ hosts: new Map([["db", { ...host, ...rest }]]) })
  const identity = { entryId: "mira", entryType: "identity", label: "Mira", createdAt: 0 } as const
  useKeys.setState({ identities: new Map([["mira", { ...identity, username: "mira" }]]) })

  const inputs: object[] = []
  vi.spyOn(window.__VOSTEL__, "invoke").mockImplementation(async (_, args) => {
    const { input } = args as { input: { connectionId: string } }
    inputs.push(input)
    if (inputs.length > 1) return { failed: [] }
    const { connectionId } = input
    standIn.emit("ssh-secret-wanted", { connectionId, hostId: "db", secret: "password", keyId: null })
    throw "Authentication failed"
  })
  const chosen = { identities: { db: "mira" } }
  const started = start({ hostId: "db", forwards: [], place: "page", chosen })
  await vi.waitFor(() => expect(useQuestions.getState().questions).toHaveLength(1))
  const question = useQuestions.getState().questions[0]!.show() as ReactElement<{ connect: () => void }>
  question.props.connect()
  await started
  expect(inputs).toMatchObject([{ overrideIdentityId: "mira" }, { overrideIdentityId: "mira" }])
})

test("a host's message is shown while the port forward waits for the host", async () => {
  let connected = (_: object) => {}
  vi.spyOn(window.__VOSTEL__, "invoke").mockImplementation(async (_, args) => {
    const { connectionId } = (args as { input: { connectionId: string } }).input
    const message = "Visit https://login.example.com"
    standIn.emit("ssh-host-message", { connectionId, hostId: "db", hostName: "db", message })
    return new Promise((resolve) => (connected = resolve))
  })
  const started = start({ hostId: "db", forwards: [], place: "page" })
  expect(useQuestions.getState().questions).toEqual([])
  await vi.waitFor(() => expect(useQuestions.getState().questions).toHaveLength(1), { timeout: 5000 })
  connected({ failed: [] })
  await started
  expect(useQuestions.getState().questions).toEqual([])
})

test("a password that was typed for a host which requires a key isn't used again", async () => {
  const forgotten = vi.fn()
  vi.spyOn(window.__VOSTEL__, "invoke").mockImplementation(async (command, args) => {
    if (command === "host.type_password") return forgotten(args)
    const { connectionId } = (args as { input: { connectionId: string } }).input
    standIn.emit("ssh-secret-wanted", { connectionId, hostId: "db", secret: "key", keyId: null })
    throw "Authentication failed"
  })
  await expect(start({ hostId: "db", forwards: [], place: "page" })).rejects.toBe(
    "db requires a key. Edit the host to choose one.",
  )
  expect(forgotten).toHaveBeenCalledWith({ hostId: "db", identityId: "", password: null })
})

/**
 * Stands in for the back end while pages are worked on in a browser (`npx vite front`) and in tests of the
 * stores. It keeps everything in memory, seals nothing, and is never built into vostel.
 *
 * The address of the page says how it begins: `?example` with an open vault and a few hosts, `?hosts=5000` with as
 * many, `?closed` with a locked vault, and without any as on a new computer. Hosts named "new", "changed", "refuses",
 * "password" and "slow" do what their names say.
 */
import { kindOf } from "../src/backend"
import type * as records from "../src/backend"
import type { Commands, SeenHostKey, TabMetadata, TabStatus } from "../src/backend"
import { type Answers, refusal } from "./part"
import { agents } from "./agents"
import { backup } from "./backup"
import { editor } from "./editor"
import { example } from "./example"
import { files } from "./files"
import { forwards } from "./forwards"
import { openssh } from "./openssh"
import { asking, exampleTabs } from "./tabs"
import { transfers } from "./transfers"
import { updates } from "./updates"
import { follow, state, workspace } from "./workspace"

type Row = Record<string, records.SqlValue>

const words = "abandon ability able about above absent absorb abstract absurd abuse access accident".split(
  " ",
)
const tables = new Map<string, Row[]>()
const entries = new Map<string, any>()
const settings = new Map<string, unknown>()
const handlers = new Map<string, Set<(payload: unknown) => void>>()
const questions = new Map<string, (accept: boolean) => void>()
let signedIn: string | null = null
const vaults: (records.LocalVault & { password: string })[] = []

const emit = (event: string, payload: unknown) => handlers.get(event)?.forEach((handler) => handler(payload))
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
/** What a screen reader would have spoken. */
const announced: string[] = []
const histories = new Map<string, string>()

function print(sessionId: string, text: string) {
  histories.set(sessionId, (histories.get(sessionId) ?? "") + text)
  emit(`ssh-data-${sessionId}`, new TextEncoder().encode(text))
}

/** Keeps the tab's status in step with its session. */
function became(sessionId: string, status: TabStatus, metadata?: Partial<TabMetadata>) {
  follow(sessionId, status, metadata)
  emit("session-tab-updated", { version: Infinity })
}

/** Runs the few forms of SQL that pages use. */
function execute({ sql, params }: records.SqlStatement): records.SqlResult {
  const name = /cache_\w+/.exec(sql)![0]
  const rows = tables.get(name) ?? []
  // Besides the account, there is at most one condition, on one column.
  const id = params[params.length - 1]
  const column = /(\w+) = \?$/.exec(sql)?.[1] ?? "id"
  let found: Row[] = []
  if (sql.startsWith("INSERT")) {
    const columns = /\(([^)]+)\)/.exec(sql)![1]!.split(", ")
    const row = Object.fromEntries(columns.map((column, index) => [column, params[index]!]))
    const old = rows.find((other) => other.id === row.id)
    if (old) Object.assign(old, row)
    else rows.push(row)
    tables.set(name, rows)
  } else if (sql.startsWith("DELETE")) {
    tables.set(
      name,
      rows.filter((row) => row.id !== id),
    )
  } else {
    found = params.length > 1 ? rows.filter((row) => row[column] === id) : rows
  }
  return { rows: found, columns: [], rowsAffected: 1, lastInsertRowid: null }
}

const seal = (payload: string): records.Seal => ({
  encryptedCek: "",
  cekNonce: "",
  encryptedPayload: payload,
  payloadNonce: "",
  payloadAad: "",
})

function open(entry: records.SealedEntry) {
  const payload = JSON.parse(entry.encryptedPayload)
  entries.set(entry.id, payload)
  return payload
}

function write(change: records.EntryChange) {
  const { kind, id, personalWorkspaceId, members, place, untilLocked, isDeleted } = change
  const table = `cache_encrypted_${kind}`
  const all = tables.get(table) ?? []
  const old = all.find((row) => row.id === id)
  if (isDeleted) {
    const moveUp = (row: Row, column: string) => row[column] === id && (row[column] = old!.parentId!)
    if (kind === "folder") {
      tables.get("cache_encrypted_host")?.forEach((row) => moveUp(row, "folderId"))
      all.forEach((row) => moveUp(row, "parentId"))
    }
    entries.delete(id)
    return tables.set(
      table,
      all.filter((row) => row !== old),
    )
  }
  if (members && !old && personalWorkspaceId == null) throw "This item no longer exists."
  const before = change.seal?.encryptedPayload ?? old?.encryptedPayload ?? "{}"
  const payload = { ...JSON.parse(String(before)), ...JSON.parse(members ?? "{}") }
  if (members) entries.set(id, payload)
  if (untilLocked) return
  const row = old ?? { id, teamId: null, personalWorkspaceId: personalWorkspaceId! }
  if (!old) tables.set(table, [...all, row])
  Object.assign(row, seal(JSON.stringify(payload)), place)
}

function openFolder(entry: records.SealedEntry): records.FolderSummary {
  const { name, createdAt } = open(entry)
  return { id: entry.id, name, createdAt }
}

/** The password that a host signs in with; with an identity, the one that is saved for that on this host. */
function savedPassword(id: string): string | undefined {
  const { authType, identityId, password, passwordIdentityId } = entries.get(id)
  return authType !== "identity" || passwordIdentityId === identityId ? password : undefined
}

function hostInfo(id: string): records.HostInfo {
  const { password: _, notes, plays, ...info } = entries.get(id)
  const password = savedPassword(id)
  return { id, ...info, ...(password && { passwordLength: password.length }) }
}

/** The passwords that were typed for a host and an identity. */
const typedPasswords = new Map<string, string>()
const typedFor = ({ hostId, identityId }: { hostId: string; identityId: string }) => `${hostId} ${identityId}`

/** The password that the back end would send to a host. */
function passwordFor(hostId: string, chosen?: string | false | null): string | undefined {
  const { authType, identityId: own } = entries.get(hostId)
  const identityId = chosen || (authType === "identity" && own) || ""
  const typed = typedPasswords.get(typedFor({ hostId, identityId }))
  if (typed || !identityId) return typed ?? savedPassword(hostId)
  return (identityId === own && savedPassword(hostId)) || entries.get(identityId).password
}

const summary = (id: string): records.EntrySummary => {
  const { type, label, fingerprint, keyType, username, createdAt, certificate, password } = entries.get(id)
  return {
    entryId: id,
    entryType: type,
    label,
    fingerprint,
    keyType,
    username,
    createdAt,
    hasPassword: !!password,
    hasCertificate: !!certificate,
  }
}

const keys = [
  "SHA256:p2QAMXNIC1TJYWeIOttrVc98/R1BUFWu3/LiyKgUfQM",
  "SHA256:Gm7bLhY0xq4nUsiEzRkV2oTtJc81dWfPa96NQXy3HuE",
]

async function askForKey(hostId: string, connectionId: string, changed: boolean) {
  const { name, host, port } = entries.get(hostId)
  emit(`ssh-fingerprint-mismatch-${connectionId}`, {
    ...(!changed && { kind: "firstUse", sendsPassword: true }),
    connectionId,
    questionId: connectionId,
    hostId,
    hostname: host,
    hostName: name,
    port,
    storedFingerprint: changed ? keys[0] : "",
    actualFingerprint: keys[1],
    actualHostKeyType: "ssh-ed25519",
    hop: null,
  })
  const accepted = await new Promise<boolean>((answer) => questions.set(connectionId, answer))
  if (!accepted) throw "Failed to connect: Fingerprint verification failed: User rejected the new fingerprint"
  entries.get(hostId).serverFingerprint = keys[1]
}

async function reach(target: string, connectionId: string, { overrideIdentityId }: records.Overrides = {}) {
  const { jumpHostIds = [], authType } = entries.get(target)
  if (authType === "none" && !overrideIdentityId)
    throw refusal(
      "identityNeeded",
      "Authentication failed: This host has no default credentials. Please set an override identity to connect.",
    )
  for (const [index, hostId] of [...jumpHostIds, target].entries()) {
    const { name, plays = name } = entries.get(hostId)
    const hop = hostId === target ? null : { index: index + 1, count: jumpHostIds.length }
    const tell = async (stage: records.JumpProgress["stage"]) => {
      emit("ssh-jump-progress", { connectionId, hop, hostId, hostName: name, stage })
      await pause(plays === "slow" ? 1500 : 20)
    }
    await tell("connecting")
    if (plays === "new" || plays === "changed") await askForKey(hostId, connectionId, plays === "changed")
    emit(`ssh-fingerprint-saved-${hostId}`, { hostId, fingerprint: keys[1], hostKeyType: "ssh-ed25519" })
    await tell("verified")
    if (plays === "refuses") throw "Failed to connect: Connection refused"
    if (plays === "password" && passwordFor(hostId, hostId === target && overrideIdentityId) !== "secret") {
      emit("ssh-secret-wanted", { connectionId, hostId, secret: "password", keyId: null })
      throw "Failed to connect: Authentication failed: Keyboard-interactive authentication failed"
    }
    await tell("signedIn")
  }
}

async function connect(
  input: records.SshConnectInput & { connectionId: string; sessionId: string },
): Promise<string> {
  const { hostEntryId, connectionId, sessionId, overrideIdentityId } = input
  try {
    await reach(hostEntryId, connectionId, input)
  } catch (why) {
    became(sessionId, "error", { errorMessage: String(why), errorKind: kindOf(why) })
    throw why
  }
  const { name, plays = name, host, port } = entries.get(hostEntryId)
  const { username } = entries.get(overrideIdentityId ?? hostEntryId)
  became(sessionId, "connected", { server: `${host}:${port}` })
  print(
    sessionId,
    `Linux ${name} 6.1.0-28-amd64\r\n\r\n\x1b[32m${username}@${name}\x1b[0m:\x1b[34m~\x1b[0m$ `,
  )
  const error = "The folder for session logs is not there: /mnt/logs"
  const sessionLog = plays === "unlogged" ? { sessionId, state: "failed", path: null, error } : null
  return JSON.stringify({ connectionId, sessionId, sessionLog })
}

/** Ends a session, as if its shell had ended or the network had failed. */
function end(sessionId: string, end: records.SessionEnd) {
  became(sessionId, end.lost ? "error" : "disconnected")
  emit(`ssh-disconnected-${sessionId}`, end)
}

const hostKeys = new Map<string, SeenHostKey>()
const hashOf = ({ hostname, port }: { hostname: string; port: number }) => `${hostname}:${port}`

const answers: Answers = {
  cache_init_device: () => '"ready"',
  "cache.start_over": () => null,
  "keychain.is_awaited": () => false,
  "event.emit": ({ event, payload }) => emit(event, payload),
  cache_execute_sql: execute,
  cache_execute_sql_batch: ({ statements }) => statements.map(execute),
  cache_get_local_startup_state: () => ({ activeUserId: null, tampered: false, localAccounts: [] }),
  local_vault_list: () =>
    vaults.map(({ password, ...vault }) => ({ ...vault, hasPassword: password !== "" })),
  km_local_vault_create({ input: { displayName, password = "" } }) {
    if (password && password.length < 8) throw "A password needs at least 8 characters"
    const userId = crypto.randomUUID()
    const times = { createdAt: Date.now(), updatedAt: Date.now() }
    const vault = { userId, displayName: displayName || null, hasPassword: false, recoveryConfirmed: false }
    vaults.push({ ...vault, ...times, password })
    signedIn = userId
    return { userId, recoveryKeyMnemonic: [...words, ...words].join(" ") }
  },
  km_local_vault_unlock({ input: { userId, password = "" } }) {
    if (vaults.find((vault) => vault.userId === userId)?.password !== password)
      throw refusal("wrongPassword", "Wrong password")
    signedIn = userId
  },
  "vault.check_password"({ userId, password = "" }) {
    if (vaults.find((vault) => vault.userId === userId)?.password !== password)
      throw refusal("wrongPassword", "Wrong password")
  },
  km_logout: () => void (signedIn = null),
  km_is_logged_in: () => !!signedIn,
  km_get_user_id() {
    if (!signedIn) throw "Not logged in"
    return signedIn
  },
  km_local_vault_restore_session: () => ({ success: false, reason: "no_remembered_session" }),
  km_local_vault_confirm_recovery({ userId }) {
    vaults.find((vault) => vault.userId === userId)!.recoveryConfirmed = true
  },
  "vault.unsaved_recovery_key": () => null,
  "window.announce": ({ text }) => void announced.push(text),
  "window.has_screen_reader": () => false,
  "vault.forget_recovery_key": () => null,
  "vault.write_entries"({ changes }) {
    changes.forEach(write)
    emit("entries-changed", { by: "main" })
  },
  vm_reencrypt_entry({ input }) {
    const { name, ...payload } = JSON.parse(input.encryptedPayload)
    return seal(JSON.stringify({ ...payload, name: `${name} (copy)` }))
  },
  host_forget_host_key: () => [],
  fingerprint_encrypt: ({ input }) => ({
    id: input.id,
    hostnameHash: hashOf(input),
    ...seal(JSON.stringify(input)),
  }),
  fingerprint_hostname_hash: hashOf,
  fingerprint_load: ({ record }) =>
    void hostKeys.set(record.hostnameHash, JSON.parse(record.encryptedPayload)),
  fingerprint_get: (address) => hostKeys.get(hashOf(address)) ?? null,
  folder_decrypt: ({ encryptedEntry }) => openFolder(encryptedEntry),
  folder_decrypt_batch: ({ encryptedEntries }) => encryptedEntries.map(openFolder),
  host_list_cached: () => [],
  host_load: ({ encryptedHost }) => (open(encryptedHost), hostInfo(encryptedHost.id)),
  host_get_data: ({ hostId }) => ({ metadata: hostInfo(hostId), notes: entries.get(hostId).notes }),
  "host.type_password"({ password, ...ids }) {
    if (password) typedPasswords.set(typedFor(ids), password)
    else typedPasswords.delete(typedFor(ids))
  },
  "host.typed_password": (ids) => typedPasswords.get(typedFor(ids)) ?? null,
  host_update_and_encrypt({ hostId, updatesJson }) {
    const payload = { ...entries.get(hostId), ...JSON.parse(updatesJson) }
    entries.set(hostId, payload)
    return { id: hostId, teamId: null, personalWorkspaceId: null, ...seal(JSON.stringify(payload)) }
  },
  inspect_parked_payload({ entityType, entityId, payload }) {
    open({ id: entityId, teamId: null, personalWorkspaceId: null, ...(JSON.parse(payload) as records.Seal) })
    return { data: { metadata: entityType === "host" ? hostInfo(entityId) : summary(entityId) } }
  },
  vm_load_key_entry: ({ encryptedEntry }) => (open(encryptedEntry), summary(encryptedEntry.id)),
  vm_load_identity_entry: ({ encryptedEntry }) => (open(encryptedEntry), summary(encryptedEntry.id)),
  vm_load_key_entries: loadAll,
  vm_load_identity_entries: loadAll,
  vm_get_entry_data: ({ entryId }) => ({ ...entries.get(entryId), metadata: summary(entryId) }),
  ssh_detect_key_format: ({ content }) => ({ needsPassphrase: content.includes("ENCRYPTED") }),
  fido2_list_devices: () => ["YubiKey", "SoloKey"].map((name) => ({ path: `/dev/${name}`, name })),
  ssh_parse_certificate: () => ({
    certType: "user",
    serial: "7",
    keyId: "me@example.com",
    principals: ["me", "deploy"],
    validAfter: 0,
    validBefore: Date.now() / 1000 + 86_400,
  }),
  ssh_generate_keypair: ({ keyType, comment = "" }) => ({
    publicKey: `ssh-${keyType} AAAAC3NzaC1lZDI1NTE5AAAAIJtu0ZK9zNqS1kf3rVxv8mWk5dM2y6pC4oXlH7bT0uQe ${comment}`,
    privateKey: "-----BEGIN OPENSSH PRIVATE KEY-----",
    fingerprint: "SHA256:2nGVaK6q9xGN0rhQ1sB8eqKcFZ0S8vYUwqQe7oZcTz4",
    keyType,
    comment,
  }),
  ssh_connect_with_vault_entry: ({ input }) => connect(input),
  async sftp_open_session({ input }) {
    await reach(input.hostEntryId, input.connectionId, input).catch((why) => {
      became(input.sessionId, "error", { errorMessage: String(why), errorKind: kindOf(why) })
      throw why
    })
    const { username, host: hostname, port } = entries.get(input.hostEntryId)
    const session = { remoteHome: "/home/deploy", username, privilegeMode: "standard" }
    became(input.sessionId, "connected", { ...session, elevatedVia: null, server: `${hostname}:${port}` })
    return { ...session, sessionId: input.sessionId, hostname, port }
  },
  ssh_confirm_fingerprint: ({ connectionId, accept }) => questions.get(connectionId)?.(accept),
  ssh_get_server_key: () =>
    "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIPyEtFgxl06PuILHbRnkjs8lxz6USZ3qkwOo7X4LPbJi",
  ssh_detect_os: () => ({
    id: "debian",
    name: "Debian GNU/Linux",
    prettyName: "Debian GNU/Linux 12 (bookworm)",
  }),
  ssh_clear_session_history: ({ sessionId }) => void histories.delete(sessionId),
  ssh_send_data({ sessionId, data }) {
    const text = new TextDecoder().decode(new Uint8Array(data))
    if (text === "\x04") end(sessionId, { exitStatus: 0, lost: null })
    else print(sessionId, text.replaceAll("\r", "\r\n$ "))
  },
  ssh_get_session_history({ sessionId }) {
    emit(`ssh-history-${sessionId}`, new TextEncoder().encode(histories.get(sessionId) ?? ""))
    const { status } = Object.values(state.tabs).find((tab) => tab.sshSessionId === sessionId) ?? {}
    const ended =
      status === "error" && sessionId !== asking
        ? { exitStatus: null, lost: { kind: "timedOut" }, why: "The host stopped responding." }
        : null
    return { chunks: [], ended }
  },
  ...workspace(emit),
  ...editor(emit, files()),
  ...transfers(emit),
  ...forwards(emit, reach),
  ...openssh,
  ...backup,
  ...updates,
  ...agents(emit),
  ssh_session_logs: () => [],
  session_log_folder: () => ({
    path: "/home/mira/.local/share/vostel/session-logs",
    custom: false,
    private: true,
  }),
  "store.get": ({ key }) => settings.get(key) ?? null,
  "store.set": ({ values }) => Object.entries(values).forEach(([key, value]) => settings.set(key, value)),
}

function loadAll({
  encryptedEntries,
}: {
  encryptedEntries: records.SealedEntry[]
}): records.EntryLoadResult[] {
  return encryptedEntries.map((entry) => {
    open(entry)
    return { entryId: entry.id, success: true, error: null, metadata: summary(entry.id) }
  })
}

function put(table: string, id: string, payload: object, place: Row = {}) {
  const row = { id, ...seal(JSON.stringify({ createdAt: 0, ...payload })), ...place }
  tables.set(table, [...(tables.get(table) ?? []), row])
}

function fill(count: number) {
  const folders = ["Production", "Staging", "Customers", "Lab"]
  folders.forEach((name) => put("cache_encrypted_folder", name, { name }, { parentId: null }))
  put("cache_encrypted_folder", "Old", { name: "Old" }, { parentId: "Customers" })
  put("cache_encrypted_keys", "key", {
    type: "ssh-key",
    label: "Laptop",
    keyType: "ssh-ed25519",
    publicKey: "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIJtu0ZK9zNqS1kf3rVxv8mWk5dM2y6pC4oXlH7bT0uQe me@laptop",
    fingerprint: "SHA256:2nGVaK6q9xGN0rhQ1sB8eqKcFZ0S8vYUwqQe7oZcTz4",
  })
  put("cache_encrypted_identity", "me", {
    type: "identity",
    label: "Me everywhere",
    username: "me",
    sshKeyId: "key",
  })
  const host = (name: string, more: object = {}) => ({
    name,
    host: `${name}.example.com`,
    port: 22,
    username: "root",
    authType: "password",
    password: "secret",
    ...more,
  })
  const rows: Row[] = []
  const kinds = ["web", "db", "cache", "mail", "build"]
  for (let index = 0; index < count; ++index) {
    const name = `${kinds[index % kinds.length]}-${Math.floor(index / kinds.length) + 1}`
    const folderId = folders[index % 7] ?? null
    const lastUsedAt = index % 11 ? null : Date.now() - index * 7_000_000
    rows.push({ id: `host-${index}`, ...seal(JSON.stringify(host(name))), folderId, lastUsedAt })
  }
  tables.set("cache_encrypted_host", rows)
  for (const name of ["new", "changed", "refuses", "slow"])
    put(
      "cache_encrypted_host",
      name,
      host(name, name === "slow" ? { jumpHostIds: ["host-0", "host-1"] } : {}),
    )
}

/** The example's unfinished connection continues once the page listens to it. */
const goOnAsking = () => reach("mail", asking).catch(() => became(asking, "error"))

/** Commands that pages call without using their results. */
const withoutAnswer = new Set<keyof Commands>([
  "cache_set_active_user_verified",
  "fingerprint_remove",
  "sftp_close_session",
  "ssh_disconnect",
  "ssh_resize_terminal",
  "update_prune_downloaded_artifacts",
  "update_report_frontend_ready",
  "vm_unload_entry",
  "window.ask_for_attention",
])

export const bridge = {
  async invoke(command: string, args?: object) {
    const answer = answers[command as keyof Commands] as ((args: object) => unknown) | undefined
    const isTest = !globalThis.document // the example in a browser does without some
    if (isTest && !answer && !withoutAnswer.has(command as keyof Commands))
      throw new Error(`The stand-in doesn't answer ${command} yet: add it to front/stand-in`)
    return structuredClone((await answer?.(args ?? {})) ?? null)
  },
  listen(event: string, handler: (payload: unknown) => void) {
    handlers.set(event, (handlers.get(event) ?? new Set()).add(handler))
    if (event === `ssh-fingerprint-mismatch-${asking}`) setTimeout(goOnAsking)
    return () => void handlers.get(event)?.delete(handler)
  },
}

const begin = new URLSearchParams(globalThis.location?.search)
if (["example", "hosts", "closed"].some((way) => begin.has(way))) {
  const vault = { userId: "me", displayName: "Personal", hasPassword: false, recoveryConfirmed: true }
  vaults.push({ ...vault, createdAt: 0, updatedAt: 0, password: begin.has("closed") ? "correct horse" : "" })
  if (begin.has("example")) {
    example(put)
    exampleTabs().forEach((text, sessionId) => histories.set(sessionId, text))
  } else fill(Number(begin.get("hosts") ?? 0))
}
Object.assign((globalThis.window ??= globalThis as never), {
  __VOSTEL__: bridge,
  __VOSTEL_ENVIRONMENT__: null,
  /** For the browser's console: simulates what the back end does without a command. */
  standIn: { emit, print, end, announced },
})

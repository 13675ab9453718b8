import { Field, Group, NameOf, Notes, Port, notYetInvalid } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { overtakenKeys } from "../../ui/heldKeys"
import { useAnswer } from "../../ui/useAnswer"
import { useDraft } from "../../ui/useDraft"
import { type NewKey, makeKey } from "../keys/newKey"
import { missingFrom } from "../keys/store"
import { FolderSelect } from "./FolderSelect"
import { HostKeyFacts } from "./HostKeyFacts"
import { JumpHosts } from "./JumpHosts"
import { SignInFields } from "./SignInFields"
import { followAddress, parseAddress } from "./address"
import { removeHosts } from "./remove"
import { foundLines } from "./search"
import { signInWithKey, userOn } from "./signIn"
import { readHost } from "./changeHost"
import { type HostDraft, draftOf, isForPassword, saveHost } from "./saveHosts"
import { useHosts } from "./store"
import { openAround, useHostsView } from "./view"

const blank: HostDraft = {
  name: "",
  host: "",
  port: 22,
  username: "root",
  authType: "password",
  jumpHostIds: [],
  tags: [],
  folderId: null,
}

/** Says what is wrong with an address, for its field. */
function wrongIn({ host }: HostDraft): string {
  const { host: address, port = 1 } = parseAddress(host)
  if (!address) return "Enter the host’s address."
  if (port < 1 || port > 65535) return "Enter a port from 1 to 65535."
  return /\s/.test(address) ? "An address can’t contain spaces. To label the host, use Name." : ""
}

interface HostEditorProps {
  id: string | null
  /** For a new host: the address that was already typed, and the folder. */
  address?: string
  folderId?: string | null
  /** Whether something else has the focus. */
  aside?: boolean
  close: () => void
  openHost: (id: string) => unknown
  /** Called once the host has been saved. */
  saved?: () => unknown
}

export function HostEditor(props: HostEditorProps) {
  const { id, address = "", folderId = null, aside, close, openHost, saved } = props
  const hosts = useHosts(({ hosts }) => hosts)
  const host = id ? hosts.get(id) : undefined
  const begin = host ? draftOf(host) : { ...blank, folderId, ...parseAddress(address) }
  const rest = async () => ({ notes: (await readHost(id!)).notes ?? "" })
  const { draft, change: set, error } = useDraft(begin, id ? rest : undefined)
  const [newKey, setNewKey] = useAnswer<NewKey | null>("newKey", null)

  const save = async () => {
    const address = parseAddress(draft.host)
    let whole = { ...draft, ...address, name: draft.name.trim() || address.host }
    if (newKey) {
      whole = { ...whole, ...signInWithKey(await makeKey(newKey)) }
      set(whole)
      setNewKey(null)
    }
    const missing = missingFrom(whole)
    if (missing) throw `Choose ${missing === "key" ? "a key" : "an identity"} to sign in with.`
    const chosen = await saveHost(id, whole)
    // The search that led to a new host would hide all others, and one that no longer finds this host would select another.
    const { hosts, folders } = useHosts.getState()
    const stored = hosts.get(chosen)!
    const { query } = useHostsView.getState()
    const isFound = id && foundLines([{ kind: "host", host: stored, depth: 0 }], folders, query).length
    if (!isFound) openAround(stored.folderId)
    useHostsView.setState({ chosen, query: isFound ? query : "" })
    close()
    await saved?.()
    return chosen
  }
  const connect = async () => openHost(await save())
  const { folderId: folder = host?.folderId } = draft
  const saving = { label: "Save", act: save }
  const name = (
    <NameOf
      value={draft.name}
      change={(name) => set({ name })}
      aside={aside || !host}
      placeholder={parseAddress(draft.host).host || "Same as address"}
    />
  )

  return (
    <Panel
      edits
      title={host?.name ?? "New host"}
      close={close}
      canCancel={hosts.size > 0}
      {...(host ? { main: saving } : { main: { label: "Connect", act: connect }, others: [saving] })}
      danger={host && { label: "Delete", act: () => removeHosts([host]) }}
    >
      {host && name}
      <Field label="Address">
        <input
          ref={(field) => field?.setCustomValidity(wrongIn(draft))}
          {...notYetInvalid(draft.host)}
          autoFocus={!aside && !host}
          spellCheck={false}
          placeholder="user@host:port"
          value={draft.host}
          onChange={(event) => set(followAddress(event.target.value, draft.host, begin))}
          onBlur={async ({ target }) => {
            await overtakenKeys()
            if (target !== document.activeElement) set({ host: parseAddress(target.value).host })
          }}
        />
      </Field>
      <Group label="User">
        <div className="side-by-side">
          <input
            spellCheck={false}
            aria-label="User"
            disabled={draft.authType === "identity"}
            value={userOn(draft)}
            onChange={(event) => set({ username: event.target.value })}
          />
          <Port label="Port" value={draft.port || null} change={(port) => set({ port: port ?? 0 })} />
        </div>
      </Group>
      <SignInFields
        value={draft}
        change={set}
        newKey={newKey}
        changeKey={setNewKey}
        stored={host && isForPassword(draft, host) ? host.passwordLength : undefined}
      />
      {!host && name}
      <Field label="Folder">
        <FolderSelect value={folder ?? null} change={(folderId) => set({ folderId })} />
      </Field>
      <Group label="Jump hosts">
        <JumpHosts
          value={draft.jumpHostIds}
          change={(jumpHostIds) => set({ jumpHostIds })}
          target={id}
          folderId={folder ?? null}
        />
      </Group>
      <Field label="Tags">
        <input
          value={draft.tags.join(" ")}
          onChange={(event) => set({ tags: event.target.value.split(" ") })}
          onBlur={() => set({ tags: draft.tags.filter(Boolean) })}
        />
      </Field>
      <Notes value={draft.notes ?? ""} change={(notes) => set({ notes })} />
      {host && <HostKeyFacts host={host} />}
      {error && <p role="alert">{error}</p>}
    </Panel>
  )
}

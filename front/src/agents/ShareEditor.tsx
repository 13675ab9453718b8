import { type AgentsState, type CommandLevel, type FileAccess, type Levels, call } from "../backend"
import { Check, Choice, Group } from "../ui/Form"
import { Panel } from "../ui/Panel"
import { useDraft } from "../ui/useDraft"
import { useHosts } from "../vault/hosts/store"
import { Rules, linesOf } from "./Rules"
import { type Target, folderAround } from "./shares"
import { updateFrom, useAgents } from "./store"
import { labelOf } from "./sendHosts"

const commands = {
  ask: "Ask before every command",
  allowlist: "Allow these, ask before others",
  full: "Allow any command",
}
const files: Record<FileAccess, string> = { none: "No access", read: "Read", readWrite: "Read and write" }

interface Draft extends Omit<Levels, "rules"> {
  /** The text of the field, with one rule per line. */
  rules: string
  blocked: boolean
}

/** Returns the current settings for a host or folder, which may come from a folder around it. */
function draftOf(target: Target, state: AgentsState, around: string | undefined): Draft {
  const host = state.hosts[target.id]
  const own = target.kind === "host" ? (host?.former ?? host) : state.folders[target.id]
  const {
    commands = "ask",
    files = "none",
    filesAsRoot = false,
    rules = [],
  } = own ?? state.folders[around!] ?? {}
  const blocked =
    target.kind === "host" ? state.blockedHosts.includes(target.id) : !!state.folders[target.id]?.blocked
  return {
    commands,
    files,
    filesAsRoot,
    rules: (rules.length ? rules : state.suggestedRules).join("\n"),
    blocked,
  }
}

interface ShareEditorProps {
  target: Target
  close: () => void
}

/** Sets what agents may do on a host, or on the hosts of a folder. */
export function ShareEditor({ target, close }: ShareEditorProps) {
  const state = useAgents(({ state }) => state)!
  const { hosts, folders } = useHosts()
  const around = folderAround(target, state, hosts, folders)
  const { draft, change: set } = useDraft(draftOf(target, state, around))

  const { kind, id } = target
  const isSet = kind === "host" ? !!state.hosts[id] || state.blockedHosts.includes(id) : !!state.folders[id]
  const name =
    hosts.get(id)?.name ?? folders.get(id)?.name ?? (state.hosts[id] ?? state.folders[id])?.label.name ?? ""

  const save = async () => {
    await updateFrom(store(target, draft, name))
    close()
  }
  const stop = async () => {
    await updateFrom(remove(target, state))
    close()
  }
  return (
    <Panel
      edits
      title={name}
      close={close}
      main={{ label: "Save", act: save }}
      danger={isSet ? { label: around ? "Use the folder’s settings" : "Stop sharing", act: stop } : undefined}
    >
      <Group label="Commands">
        {Object.entries(commands).map(([level, text]) => (
          <Radio
            key={level}
            label={text}
            checked={!draft.blocked && draft.commands === level}
            choose={() => set({ commands: level as CommandLevel, blocked: false })}
          />
        ))}
        {(around || draft.blocked) && (
          <Radio
            label="Don’t share, even if its folder is shared"
            checked={draft.blocked}
            choose={() => set({ blocked: true })}
          />
        )}
        {!draft.blocked && draft.commands === "allowlist" && (
          <Rules value={draft.rules} change={(rules) => set({ rules })} />
        )}
      </Group>
      {!draft.blocked && (
        <>
          <Choice label="Files" value={draft.files} options={files} choose={(files) => set({ files })} />
          {draft.files !== "none" && (
            <Group label="">
              <Check
                label="Allow access as root"
                checked={draft.filesAsRoot}
                change={(filesAsRoot) => set({ filesAsRoot })}
              />
            </Group>
          )}
        </>
      )}
    </Panel>
  )
}

function store({ kind, id }: Target, { blocked, rules, ...levels }: Draft, name: string) {
  const share = { ...levels, rules: linesOf(rules) }
  if (kind === "folder")
    return call("agents_set_folder_grant", { folderId: id, grant: { ...share, blocked, label: { name } } })
  if (blocked) return call("agents_set_host_blocked", { hostId: id, blocked })
  const host = useHosts.getState().hosts.get(id)
  const label = host ? labelOf(host) : useAgents.getState().state!.hosts[id]!.label
  return call("agents_set_host_share", { hostId: id, share: { ...share, label } })
}

function remove({ kind, id }: Target, { blockedHosts }: AgentsState) {
  if (kind === "folder") return call("agents_set_folder_grant", { folderId: id, grant: null })
  return blockedHosts.includes(id)
    ? call("agents_set_host_blocked", { hostId: id, blocked: false })
    : call("agents_set_host_share", { hostId: id, share: null })
}

interface RadioProps {
  label: string
  checked: boolean
  choose: () => void
}

const Radio = ({ label, checked, choose }: RadioProps) => (
  <label className="radio">
    <input type="radio" name="commands" autoFocus={checked} checked={checked} onChange={choose} />
    {label}
  </label>
)

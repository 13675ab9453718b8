// AI agents that may use chosen hosts.

export type CommandLevel = "ask" | "allowlist" | "full"
export type FileAccess = "none" | "read" | "readWrite"

/** How a host is named to agents and in questions. */
export interface HostLabel {
  name: string
  hostname: string
  port: number
  username?: string
  teamId?: string
  teamName?: string
}

export interface FolderLabel {
  name: string
  teamId?: string
  teamName?: string
}

/** What agents may do on a host, or on the hosts of a folder. */
export interface Levels {
  commands: CommandLevel
  files: FileAccess
  /** For "allowlist". */
  rules: string[]
  filesAsRoot: boolean
}

export interface HostShare extends Levels {
  label: HostLabel
}

export interface FolderGrant extends Levels {
  /** Keeps agents off the folder, whatever a folder around it grants. */
  blocked: boolean
  label: FolderLabel
}

/** What is set for a host, by itself or through a folder. */
export interface EffectiveShare extends HostShare {
  folder?: string
  /** It came into the folder later, and nobody has agreed to that yet. */
  unacknowledged: boolean
}

export interface AgentKey {
  id: string
  name: string
  createdAt: number
  lastUsedAt?: number
}

export type ActivityKind =
  "command" | "listDirectory" | "readFile" | "writeFile" | "terminalOpen" | "terminalInput" | "terminalClose"

/** Something that an agent has done, or has tried to do. */
export interface Activity {
  at: number
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: ActivityKind
  /** In its visible form, as in an approval. */
  detail: string
  truncated?: boolean
  terminalId?: string
  asRoot?: true
  outcome: "allowed" | "approved" | "denied" | "refused" | "failed"
  exitCode?: number
  message?: string
}

/** A question of an agent. What wouldn't show in its texts is named there, as in "ls⟨U+200B⟩". */
export interface Approval {
  id: string
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: "command" | "terminalInput" | "writeFile" | "sudoPassword"
  /** The command, what is typed, or the path. */
  detail: string
  /** Where it would be typed. */
  terminalId?: string
  asRoot?: true
  /** For which sudo wants its password. */
  action?: ActivityKind
  /** Whose password that is. */
  username?: string
  wrongPassword?: true
  /** The agent may run any command there, so that sudo may be its own work. */
  anyCommand?: true
  /** The beginning of what would be written, if it is text. */
  preview?: string
  size?: number
  /** It's added to the file, and replaces nothing. */
  append?: true
  /** What "always" adds to the rules. */
  rule?: string
  reason?: "filesNotShared"
  createdAt: number
  expiresAt: number
}

export interface AgentTerminal {
  terminalId: string
  sessionId: string
  hostId: string
  hostName: string
  agentId: string
  agentName: string
  takenOver: boolean
}

export interface AgentsState {
  enabled: boolean
  port: number
  running: boolean
  /** Why the server couldn't be started. */
  listenError?: string
  /** A damaged file took settings with it, and agents were switched off for that. */
  settingsLost?: true
  keys: AgentKey[]
  /** Those that are shared by themselves. */
  hosts: Record<string, HostShare>
  folders: Record<string, FolderGrant>
  blockedHosts: string[]
  /** All hosts that agents may use in some way. */
  resolved: Record<string, EffectiveShare>
  treeLoaded: boolean
  /** The oldest first. */
  approvals: Approval[]
  terminals: AgentTerminal[]
  suggestedRules: string[]
}

/** The hosts and folders as the pages know them. */
export interface AgentsTree {
  hosts: Record<string, { folderId?: string; label: HostLabel }>
  folders: Record<string, { parentId?: string; teamId?: string; name: string }>
}

/** Only the main window may call these, but for the last two. */
export interface Agents {
  /** The server for agents runs from the first call after each unlock, if they are switched on. */
  agents_get_state(): AgentsState
  agents_set_enabled(args: { enabled: boolean }): AgentsState
  agents_set_port(args: { port: number }): AgentsState
  agents_create_key(args: { name: string }): { key: AgentKey; token: string }
  agents_revoke_key(args: { id: string }): AgentsState
  /** Null: not by itself any more. */
  agents_set_host_share(args: { hostId: string; share: HostShare | null }): AgentsState
  agents_set_host_blocked(args: { hostId: string; blocked: boolean }): AgentsState
  agents_set_folder_grant(args: { folderId: string; grant: FolderGrant | null }): AgentsState
  agents_normalize_rule(args: { rule: string }): string
  agents_set_tree(args: { tree: AgentsTree }): null
  agents_update_labels(args: { labels: Record<string, HostLabel> }): null
  agents_set_team_policy(args: {
    teams: { id: string; limits?: Pick<Levels, "commands" | "files" | "filesAsRoot"> }[]
  }): null
  /** Gives those that nobody had agreed to before. */
  agents_acknowledge_hosts(args: { hostIds: string[] }): string[]
  agents_answer_approval(args: { id: string; answer: "once" | "always" | "deny" }): null
  agents_answer_password(args: { id: string; password: string }): null
  /** False when nobody waits for the answer any more. */
  agents_bridge_answer(args: { requestId: string; value?: unknown; error?: string }): boolean
  /** The oldest first. */
  agents_list_activity(): Activity[]
  agents_clear_activity(args: { expectedUserId: string }): null

  agents_terminal_info(args: { sessionId: string }): AgentTerminal | null
  /** From now on the agent can neither type there nor read. */
  agents_terminal_take_over(args: { sessionId: string }): boolean
}

/** Something that only the main window can do for an agent. `agents_bridge_answer` answers it. */
export interface AgentErrand {
  requestId: string
  hostId: string
  agentName: string
  levels: Pick<Levels, "commands" | "files" | "filesAsRoot">
}

export interface AgentEvents {
  /** Anything in the state or the log. */
  "agents://changed": object
  "agents://approval-requested": Approval
  "agents://approval-resolved": { id: string }
  /** Whether a terminal may go on over the way that it was opened by. */
  "agents://confirm-route": AgentErrand
  /** How to sign in: `{}` for the host's own way. */
  "agents://prepare-host": AgentErrand
  /** Wants `{ sessionId }`. */
  "agents://open-terminal": AgentErrand & { terminalId: string }
}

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
  /** The commands that run without approval, for "allowlist". */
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

/** What agents may do on a host, as set for the host itself or for its folder. */
export interface EffectiveShare extends HostShare {
  folder?: string
  /** It was moved into the shared folder later, and the user hasn't confirmed it yet. */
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
  /** Invisible characters are named, as in an approval. */
  detail: string
  truncated?: boolean
  terminalId?: string
  asRoot?: true
  outcome: "allowed" | "approved" | "denied" | "refused" | "failed"
  exitCode?: number
  message?: string
}

/** An agent's request for approval. Its texts name invisible characters, as in "ls⟨U+200B⟩". */
export interface Approval {
  id: string
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: "command" | "terminalInput" | "writeFile" | "sudoPassword"
  /** The command, the typed text or the path. */
  detail: string
  /** The terminal that the text is for. */
  terminalId?: string
  asRoot?: true
  /** What the sudo password is needed for. */
  action?: ActivityKind
  /** The user whose password it is. */
  username?: string
  wrongPassword?: true
  /** The agent may run any command on this host, so it could have replaced sudo. */
  anyCommand?: true
  /** The beginning of what would be written, if it is text. */
  preview?: string
  size?: number
  /** The content is appended to the file. */
  append?: true
  /** The rule that the answer "always" adds. */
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
  /** Settings were lost with a damaged file, so agents were turned off. */
  settingsLost?: true
  keys: AgentKey[]
  /** Hosts that are shared directly, not through a folder. */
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

/** Only the main window may call these, except for the last two. */
export interface Agents {
  /** The first call after each unlock starts the server for agents, if they are turned on. */
  agents_get_state(): AgentsState
  agents_set_enabled(args: { enabled: boolean }): AgentsState
  agents_set_port(args: { port: number }): AgentsState
  agents_create_key(args: { name: string }): { key: AgentKey; token: string }
  agents_revoke_key(args: { id: string }): AgentsState
  /** Null stops sharing the host directly. A shared folder still applies. */
  agents_set_host_share(args: { hostId: string; share: HostShare | null }): AgentsState
  agents_set_host_blocked(args: { hostId: string; blocked: boolean }): AgentsState
  agents_set_folder_grant(args: { folderId: string; grant: FolderGrant | null }): AgentsState
  agents_normalize_rule(args: { rule: string }): string
  agents_set_tree(args: { tree: AgentsTree }): null
  agents_update_labels(args: { labels: Record<string, HostLabel> }): null
  agents_set_team_policy(args: {
    teams: { id: string; limits?: Pick<Levels, "commands" | "files" | "filesAsRoot"> }[]
  }): null
  /** Returns the hosts that weren't confirmed before. */
  agents_acknowledge_hosts(args: { hostIds: string[] }): string[]
  agents_answer_approval(args: { id: string; answer: "once" | "always" | "deny" }): null
  agents_answer_password(args: { id: string; password: string }): null
  /** Returns false if the back end no longer waits for the answer. */
  agents_bridge_answer(args: { requestId: string; value?: unknown; error?: string }): boolean
  /** The oldest first. */
  agents_list_activity(): Activity[]
  agents_clear_activity(args: { expectedUserId: string }): null

  agents_terminal_info(args: { sessionId: string }): AgentTerminal | null
  /** From now on the agent can neither type in the terminal nor read it. */
  agents_terminal_take_over(args: { sessionId: string }): boolean
}

/** A task for an agent that only the main window can do. It answers with `agents_bridge_answer`. */
export interface AgentErrand {
  requestId: string
  hostId: string
  agentName: string
  levels: Pick<Levels, "commands" | "files" | "filesAsRoot">
}

export interface AgentEvents {
  /** Something in the state or the log has changed. */
  "agents://changed": object
  "agents://approval-requested": Approval
  "agents://approval-resolved": { id: string }
  /** Asks whether the agent may keep using a terminal over the connection that it was opened with. */
  "agents://confirm-route": AgentErrand
  /** Asks how to sign in. The answer `{}` means with the host's own settings. */
  "agents://prepare-host": AgentErrand
  /** Asks for a terminal. The answer is `{ sessionId }`. */
  "agents://open-terminal": AgentErrand & { terminalId: string }
}

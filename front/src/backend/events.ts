import type {
  AcceptedKey,
  HomeWish,
  HostKeyQuestion,
  JumpProgress,
  PinQuestion,
  SecretWanted,
  SessionEnd,
  SessionLog,
} from "./records"
import type { AgentEvents } from "./agents"
import type { FileEvents } from "./files"
import type { ForwardEvents } from "./forwards"
import type { WorkspaceEvents } from "./workspace"

/** The back end's events and their payloads. An id at the end of a name says which object the event is about. */
export interface Events extends WorkspaceEvents, FileEvents, ForwardEvents, AgentEvents {
  [output: `ssh-data-${string}`]: Uint8Array
  [end: `ssh-disconnected-${string}`]: SessionEnd | null
  [question: `ssh-fingerprint-mismatch-${string}`]: HostKeyQuestion
  [host: `ssh-fingerprint-saved-${string}`]: AcceptedKey
  [host: `ssh-fingerprint-updated-${string}`]: AcceptedKey
  /** A host with several keys has accepted one that isn't the first. */
  [host: `ssh-key-found-${string}`]: { hostId: string; keyId: string }
  "ssh-key-decrypt-start": { sessionId: string }
  "ssh-key-decrypt-complete": { sessionId: string }
  "fido2-pin-required": PinQuestion
  "fido2-touch-required": { sessionId: string; message: string; deviceName: string }
  "fido2-touch-complete": { sessionId: string; success: boolean; error?: string }
  "ssh-jump-progress": JumpProgress
  "ssh-secret-wanted": SecretWanted
  "ssh-session-log": SessionLog
  /** Asks home to show or do something. Sent by the page of another window. */
  "home-wanted": HomeWish
  /** The user has saved the host that this window asked to edit. Sent by the main window's page. */
  "host-saved": { id: string }
}

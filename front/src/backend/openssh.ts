// Import from and export to OpenSSH's configuration.

import type { ForwardSpec } from "./forwards"
import type { SealedEntry } from "./records"

/** A host as the configuration describes it. */
export interface ScannedHost {
  name: string
  hostname: string
  port: number
  username: string
  /** In the order in which `ssh` tries them. */
  keyPaths: string[]
  /** Names of other hosts in the scan, in the order in which they are connected to. */
  jumpHosts: string[]
  portForwards: ForwardSpec[]
  /** Keywords that hosts in the vault don't support. */
  leftOut: string[]
}

export interface ScannedKey {
  path: string
  /** Whether there is a private key file at the path. */
  exists: boolean
  encrypted: boolean
  /** Missing if it can't be read without the passphrase. */
  fingerprint?: string
  /** Why it can't be imported, though it exists. */
  refusal?: string
  hosts: string[]
}

export interface ConfigScan {
  path: string
  hosts: ScannedHost[]
  keys: ScannedKey[]
  /** The Host lines with patterns that apply to none of the hosts. */
  patterns: string[]
  /** The Match lines that never apply here. */
  matches: { line: string; reason: string }[]
  /** Hosts that can't be imported. */
  skipped: { name: string; reason: string }[]
  warnings: string[]
}

/** Only for the main window. */
export interface OpenSsh {
  /** Without a path, reads the user's own configuration. */
  ssh_config_scan(args: { path?: string }): ConfigScan
  /** Creates a vault entry from a key file. The page stores it. */
  ssh_config_seal_key(args: {
    input: {
      expectedUserId: string
      path: string
      passphrase?: string | undefined
      label: string
      personalWorkspaceId: string
      schemaVersion: number
    }
  }): { entry: SealedEntry; label: string; keyType: string; fingerprint: string }
  ssh_config_export(args: {
    input: {
      expectedUserId: string
      workspaceName: string
      hosts: { id: string; /** The names of the folders above it. */ folder?: string[] }[]
    }
  }): {
    text: string
    suggestedFileName: string
    /** How many of the hosts the text contains. */
    hosts: number
    /** Names of other hosts that the text contains because they are jump hosts. */
    outsideJumpHosts: string[]
    leftOut: { name: string; reason: string }[]
    /** How many of the hosts couldn't be read. */
    unreadable: number
    /** The hosts' keys, and the names under which the configuration expects them in ~/.ssh. */
    keys: { entryId: string; fileName: string }[]
  }
}

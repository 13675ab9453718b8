// OpenSSH's configuration, taken over and given back.

import type { ForwardSpec } from "./forwards"
import type { SealedEntry } from "./records"

/** What a configuration says of a host. */
export interface ScannedHost {
  name: string
  hostname: string
  port: number
  username: string
  /** In the order in which `ssh` tries them. */
  keyPaths: string[]
  /** Names of other hosts of the scan, the first to connect to in front. */
  jumpHosts: string[]
  portForwards: ForwardSpec[]
  /** Keywords that a host of the vault can't hold. */
  leftOut: string[]
}

export interface ScannedKey {
  path: string
  /** As the file of a private key. */
  exists: boolean
  encrypted: boolean
  /** Where it can be told without the passphrase. */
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
  /** Hosts that can't be taken over. */
  skipped: { name: string; reason: string }[]
  warnings: string[]
}

/** Only for the main window. */
export interface OpenSsh {
  /** Without a path, it's the user's own configuration. */
  ssh_config_scan(args: { path?: string }): ConfigScan
  /** Makes an entry of a key file. The page stores it. */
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
    /** How many of them are in it. */
    hosts: number
    /** Names of others that are in it, as the way leads through them. */
    outsideJumpHosts: string[]
    leftOut: { name: string; reason: string }[]
    /** How many of them aren't open. */
    unreadable: number
    /** The keys of the hosts, and the files in ~/.ssh in which the configuration expects them. */
    keys: { entryId: string; fileName: string }[]
  }
}

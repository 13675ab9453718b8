// The types that pages use for commands and events must match the back end's own in ./contract. When something is
// renamed there, the type check fails here and names the command or event.

import type { Commands } from "./commands"
import type * as contract from "./contract"
import type { Events } from "./events"

type Sent<C> = C extends (args: infer A) => unknown ? (unknown extends A ? object : A) : never
type Given<C> = C extends (...args: never[]) => infer R ? R : never

/** The pages' types are stricter for these: they list the values of a text, or describe JSON that the back end only
 *  passes on. */
type Narrower =
  | `agents_${"get_state" | "list_activity" | "revoke_key" | "set_enabled" | "set_port"}`
  | `agents_set_${"folder_grant" | "host_blocked" | "host_share"}`
  | `cache_execute_sql${"" | "_batch"}`
  | `host_${"get_data" | "list_cached" | "load"}`
  | `vm_load_${"identity" | "key"}_${"entry" | "entries"}`
  | "vm_get_entry_data"
  | "dialog.open"
  | "fingerprint_encrypt"
  | "fingerprint_get"
  | "inspect_parked_payload"
  | "ssh_get_session_history"
  | "ssh_parse_certificate"
  | "ssh_validate_certificate"
  | "store.set"
  | "vault_backup_import"

type CommandMisfits = {
  [C in Exclude<keyof Commands, Narrower>]: C extends keyof contract.Commands
    ? [Sent<Commands[C]>, Given<contract.Commands[C]>] extends [
        Sent<contract.Commands[C]>,
        Given<Commands[C]>,
      ]
      ? never
      : C
    : C
}[Exclude<keyof Commands, Narrower>]

type Heard = Exclude<
  keyof Events & keyof contract.Events,
  "agents://approval-requested" | `ssh-fingerprint-mismatch-${string}`
>
type EventMisfits = { [E in Heard]: contract.Events[E] extends Events[E] ? never : E }[Heard]

type None<Misfits extends never> = Misfits
export type Fit = [None<CommandMisfits>, None<EventMisfits>]

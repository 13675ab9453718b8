import { useEffect, useRef } from "react"

import { Group, Port } from "../../ui/Form"
import { enterPanel } from "../../ui/keyboard"
import { useHosts } from "../../vault/hosts/store"
import { useForwards } from "./store"
import { type ForwardDraft, meaning, portHere, portsOf } from "./draft"

interface ForwardFieldsProps {
  value: ForwardDraft
  change: (change: Partial<ForwardDraft>) => void
  hostName: string
  /** The local port that the forward had before editing. */
  former?: number | undefined
}

/** The fields for a forward's remote and local ports. */
export function ForwardFields({ value, change, hostName, former }: ForwardFieldsProps) {
  const taken = useTakenPorts(former)
  // Where the host is already chosen, begin with the port. A question has just focused the first field instead.
  const first = useRef<HTMLInputElement>(null)
  useEffect(() => (hostName ? first.current!.focus() : enterPanel()), [])
  return (
    <>
      <Group label="Remote port">
        <div className="side-by-side">
          <input
            spellCheck={false}
            aria-label="Remote address"
            value={value.targetHost}
            onChange={(event) => change({ targetHost: event.target.value })}
          />
          <Port
            ref={first}
            label="Remote port"
            value={value.targetPort}
            change={(targetPort) => change({ targetPort })}
          />
        </div>
      </Group>
      <Group label="Local port">
        <Port
          label="Local port"
          value={portHere(value, taken)}
          change={(localPort) => change({ localPort })}
        />
        <small>{meaning(value, taken, hostName)}</small>
      </Group>
    </>
  )
}

/** Returns the local ports that other forwards use. */
export function useTakenPorts(former?: number) {
  const hosts = useHosts(({ hosts }) => hosts)
  const taken = portsOf(hosts.values(), useForwards().tunnels)
  if (former) taken.delete(former)
  return taken
}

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
  /** The port that it has had until now. */
  former?: number | undefined
}

/** From where to where a forward leads. */
export function ForwardFields({ value, change, hostName, former }: ForwardFieldsProps) {
  const taken = useTakenPorts(former)
  // With a host it's what one wants to type first. A question has just given the keyboard to the field before it.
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

/** The ports of this computer that other forwards have. */
export function useTakenPorts(former?: number) {
  const hosts = useHosts(({ hosts }) => hosts)
  const taken = portsOf(hosts.values(), useForwards().tunnels)
  if (former) taken.delete(former)
  return taken
}

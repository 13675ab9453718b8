import { useMemo } from "react"

import type { ForwardSpec } from "../../backend"
import { Choice, Field } from "../../ui/Form"
import { Panel } from "../../ui/Panel"
import { plain } from "../../ui/text"
import { useAnswer } from "../../ui/useAnswer"
import { useDraft } from "../../ui/useDraft"
import { saveForwards } from "../../vault/hosts/changeHost"
import { distinctName } from "../../vault/hosts/distinctName"
import { useHosts } from "../../vault/hosts/store"
import { ForwardFields, useTakenPorts } from "./ForwardFields"
import { type ForwardDraft, blankForward, leadsLike, specOf } from "./draft"
import { removeForward } from "./remove"
import { forgetRefusals, startForwards, useForwards } from "./store"

interface ForwardEditorProps {
  /** The host that the forward belongs to. */
  hostId: string
  /** Missing for a new one. */
  spec?: ForwardSpec | undefined
  saved: (made: ForwardSpec, hostId: string) => void
  close: () => void
}

export function ForwardEditor({ hostId: first, spec, saved, close }: ForwardEditorProps) {
  const hosts = useHosts(({ hosts }) => hosts)
  const [hostId, setHostId] = useAnswer("hostId", first)
  const { draft, change } = useDraft<ForwardDraft>({ ...blankForward, ...spec })
  const taken = useTakenPorts(spec?.localPort)
  const host = hosts.get(hostId)
  const names = useMemo(() => [...hosts.keys()].map((id) => [id, plain(distinctName(id)!)] as const), [hosts])

  /** Starts a new forward immediately, and one that now leads elsewhere if its host's forwards are running. That closes
   *  its connections. */
  const save = async () => {
    if (!host) throw "Choose the host to forward from."
    const all = host.portForwards ?? []
    const others = all.filter(({ id }) => id !== spec?.id)
    const made = specOf(draft, spec?.id ?? crypto.randomUUID(), taken, others)
    await saveForwards(hostId, spec ? all.map((old) => (old.id === spec.id ? made : old)) : [...all, made])
    saved(made, hostId)
    close()
    const runs = useForwards.getState().tunnels.some((tunnel) => tunnel.hostId === hostId)
    if (!spec || (runs && !leadsLike(spec, made))) startForwards(hostId, [made])
    else forgetRefusals(hostId, [made])
  }
  return (
    <Panel
      edits
      title={spec ? spec.name || "Port forward" : "New port forward"}
      close={close}
      main={{ label: spec ? "Save" : "Start", act: save }}
      danger={spec && { label: "Delete", act: () => removeForward(hostId, spec, close) }}
    >
      {spec ? (
        <Field label="Host">
          <input readOnly value={plain(distinctName(hostId) ?? "")} />
        </Field>
      ) : (
        <Choice
          label="Host"
          value={hostId}
          options={[...(host ? [] : ([["", "Choose a host"]] as const)), ...names]}
          choose={setHostId}
        />
      )}
      <Field label="Name">
        <input value={draft.name} onChange={(event) => change({ name: event.target.value })} />
      </Field>
      <ForwardFields
        value={draft}
        change={change}
        hostName={distinctName(hostId) ?? ""}
        former={spec?.localPort}
      />
    </Panel>
  )
}

import type { ForwardSpec } from "../../backend"
import { ask } from "../../ui/questions"
import { plain } from "../../ui/text"
import { saveForwards } from "../../vault/hosts/changeHost"
import { useHosts } from "../../vault/hosts/store"
import { addressHere, targetOf } from "./lines"
import { stopForward, useForwards } from "./store"

export async function removeForward(hostId: string, spec: ForwardSpec, done?: () => void) {
  const { name, portForwards = [] } = useHosts.getState().hosts.get(hostId)!
  const runs = useForwards
    .getState()
    .tunnels.some((tunnel) => tunnel.hostId === hostId && tunnel.forwards.some(({ id }) => id === spec.id))
  const sure = await ask({
    title: `Delete ${plain(spec.name ?? targetOf(spec, name))}?`,
    text: runs ? `Programs connected to ${addressHere(spec)} will be disconnected.` : "",
    yes: "Delete",
  })
  if (!sure) return
  if (runs) await stopForward(hostId, spec.id)
  await saveForwards(
    hostId,
    portForwards.filter(({ id }) => id !== spec.id),
  )
  done?.()
}

import { type PinQuestion, on } from "../../backend"

/** What a security key is waiting for: a touch or its PIN. */
export type KeyPrompt = { touch: string } | { pin: PinQuestion }

/** Calls `tell` when a security key waits for the user, and with null once it no longer does. The ids are those of the
 *  connections or sessions that use the security key; generating a key has the empty id. */
export function hearSecurityKey(ids: string[], tell: (prompt: KeyPrompt | null) => void): () => void {
  const stops = [
    on("fido2-pin-required", (pin) => ids.includes(pin.sessionId) && tell({ pin })),
    on(
      "fido2-touch-required",
      ({ sessionId, message }) => ids.includes(sessionId) && tell({ touch: message }),
    ),
    on("fido2-touch-complete", ({ sessionId }) => ids.includes(sessionId) && tell(null)),
  ]
  return () => stops.forEach((stop) => stop())
}

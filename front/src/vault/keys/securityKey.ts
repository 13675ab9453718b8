import { type PinQuestion, on } from "../../backend"

/** What a security key waits for. */
export type Wish = { touch: string } | { pin: PinQuestion }

/** Hears what a security key wants from whoever began something with it, and null once it has it. What was begun
 *  is known by the id of its connection or session; the making of a key has none. */
export function hearSecurityKey(ids: string[], tell: (wish: Wish | null) => void): () => void {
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

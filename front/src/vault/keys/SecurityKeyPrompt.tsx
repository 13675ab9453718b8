import { type KeyboardEvent, useLayoutEffect, useRef, useState } from "react"

import { type PinQuestion, call } from "../../backend"
import { Secret } from "../../ui/Form"
import { loseKeys } from "../../ui/heldKeys"
import { plain } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import type { KeyPrompt } from "./securityKey"
import "./SecurityKeyPrompt.css"

export function SecurityKeyPrompt({ prompt }: { prompt: KeyPrompt }) {
  if ("touch" in prompt) return <p className="asks">{plain(prompt.touch)}</p>
  return <Pin key={prompt.pin.promptId} question={prompt.pin} />
}

/** Not a form element, because it is also used inside forms. */
function Pin({ question: { promptId, deviceName, attemptsRemaining } }: { question: PinQuestion }) {
  const [pin, setPin] = useState("")
  const [answered, setAnswered] = useState(false)
  const { run, error } = useAction()
  const group = useRef<HTMLDivElement>(null)
  const isAnswering = useRef(false)
  // The security key may stop waiting while the user is typing.
  useLayoutEffect(
    () => () => {
      if (!isAnswering.current && group.current?.contains(document.activeElement)) loseKeys()
    },
    [],
  )
  const answer = (pin?: string) =>
    run(async () => {
      isAnswering.current = true
      await call("fido2_answer_pin_prompt", { promptId, ...(pin && { pin }) })
      setAnswered(true)
    })
  if (answered) return null

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter") return
    event.preventDefault()
    event.stopPropagation()
    answer(pin)
  }
  return (
    <div className="security-key-pin" role="group" aria-label="Security key PIN" ref={group}>
      {attemptsRemaining !== null && (
        <p role="alert">Wrong PIN. Attempts left before the security key locks: {attemptsRemaining}.</p>
      )}
      <Secret
        autoFocus
        label="PIN"
        placeholder={plain(deviceName)}
        value={pin}
        change={setPin}
        onKeyDown={onKeyDown}
      />
      {error && <p role="alert">{error}</p>}
      <div className="buttons">
        <button type="button" onClick={() => answer()}>
          Cancel PIN entry
        </button>
        <button type="button" onClick={() => answer(pin)}>
          Use PIN
        </button>
      </div>
    </div>
  )
}

import { useEffect, useState } from "react"

import { call } from "../backend"
import { plain } from "../ui/text"

/** Splits the text of the field into rules, one per line. */
export const linesOf = (rules: string) => rules.split("\n").filter((rule) => rule.trim())

/** In milliseconds since the last key press. */
const ruleCheckDelay = 300

/** The field for allowed commands. Shows an error for those that can't be a rule. */
export function Rules({ value, change }: { value: string; change: (value: string) => void }) {
  const [refusal, setRefusal] = useState("")
  useEffect(() => {
    let current = true
    const check = async () => {
      const answers = await Promise.all(
        linesOf(value).map((rule) =>
          call("agents_normalize_rule", { rule }).then(
            () => "",
            (reason) => `“${plain(rule, 60)}”: ${reason}`,
          ),
        ),
      )
      if (current) setRefusal(answers.find(Boolean) ?? "")
    }
    const waiting = setTimeout(check, ruleCheckDelay)
    return () => {
      current = false
      clearTimeout(waiting)
    }
  }, [value])
  return (
    <>
      <textarea
        className="mono rules"
        aria-label="Allowed commands"
        spellCheck={false}
        rows={Math.min(17, Math.max(3, value.split("\n").length))}
        value={value}
        onChange={(event) => change(event.target.value)}
      />
      {refusal && <p role="alert">{refusal}</p>}
      <small>
        One command per line. A * at the end allows any arguments. With the right ones, many programs can
        change files or run other programs.
      </small>
    </>
  )
}

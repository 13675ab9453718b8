import { type MouseEvent, useEffect, useRef, useState } from "react"

import { type ConflictPolicy, type TransferConflict, call } from "../../backend"
import { Buttons, Check } from "../../ui/Form"
import { keepTabInside } from "../../ui/keyboard"
import { plainName } from "../../ui/paths"
import { conflictsOf } from "./openTransfers"
import { Version } from "./Version"
import type { Asking } from "./transferTally"

interface ConflictChoiceProps extends Asking {
  pane: string
  host: string
  /** The number of such conflicts among files that were copied without a folder. */
  alike: number
  answer: (policy: ConflictPolicy, all: boolean) => void
}

/** Shows both files side by side, with the ways to resolve their conflict. */
export function ConflictChoice({ pane, job, name, host, alike, answer }: ConflictChoiceProps) {
  const { jobId, sessionId, direction, localPath, remotePath, parentBatchId } = job
  const [conflict, setConflict] = useState<TransferConflict | null>(null)
  const [isLink, setIsLink] = useState(false)
  const [all, setAll] = useState(false)
  const frame = useRef<HTMLFormElement>(null)
  useEffect(() => {
    frame.current!.querySelector<HTMLElement>(".main")!.focus({ preventScroll: true })
    call("sftp_get_job_conflict", { jobId }).then(setConflict, () => {})
    const link =
      direction === "upload"
        ? call("sftp.read_link", { sessionId, path: remotePath })
        : call("local.read_link", { path: localPath })
    link.then(
      () => setIsLink(true),
      () => setIsLink(false),
    )
  }, [])

  const severalAsk = !!parentBatchId || alike > 1
  const { source, target } = conflict ?? {}
  const [local, remote] = direction === "upload" ? [source, target] : [target, source]
  const choose = (policy: ConflictPolicy) => () => answer(policy, all)
  /** The next conflict may appear in the same place, and the second half of a double click isn't for it. */
  const ignoreSecond = (event: MouseEvent) => {
    if (event.detail < 2) return
    event.preventDefault()
    event.stopPropagation()
  }
  // A file can't replace a folder or a link.
  const mayReplace = !target?.isDir && !isLink
  return (
    <div className="conflict" role="group" aria-label={`Conflict: ${plainName(name)}`}>
      <Version where="On this computer" file={local} other={remote} />
      <Version where={`On ${host}`} file={remote} other={local} />
      <form
        ref={frame}
        data-place={conflictsOf(pane)}
        onKeyDown={keepTabInside}
        onClickCapture={ignoreSecond}
        onSubmit={(event) => {
          event.preventDefault()
          choose("skip")()
        }}
      >
        {severalAsk && (
          <Check
            label={parentBatchId ? "Apply to the whole folder" : `Apply to all ${alike} conflicts`}
            checked={all}
            change={setAll}
          />
        )}
        <Buttons
          main={{ label: "Skip", act: choose("skip") }}
          others={[
            severalAsk && mayReplace && { label: "Replace if older", act: choose("overwriteIfNewer") },
            { label: "Keep both", act: choose("rename") },
          ]}
          {...(mayReplace && { danger: { label: "Replace", act: choose("overwrite") } })}
          run={(act) => act()}
        />
      </form>
    </div>
  )
}

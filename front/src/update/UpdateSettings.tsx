import { useEffect, useRef, useState } from "react"

import { call } from "../backend"
import { Line } from "../ui/Line"
import { Check, Group } from "../ui/Form"
import { State } from "../ui/State"
import { plain, plainLines } from "../ui/text"
import { useAction } from "../ui/useAction"
import { allowReports, check, hasFailedHere, install, losses, ready, useUpdates } from "./store"

/** The current version, and updates if this build can be updated. */
export function UpdateSettings() {
  const updates = useUpdates()
  const { version, state, doing, newest, failed, installed } = updates
  const { run, busy, errorAt } = useAction()
  const section = useRef<HTMLElement>(null)
  const wasBusy = useRef(false)
  // Shows what has come of an action, which may be below the window's edge.
  useEffect(() => {
    if (wasBusy.current) section.current?.scrollIntoView({ block: "nearest" })
    wasBusy.current = busy
  }, [busy])
  if (!state)
    return (
      <section>
        <h2>About</h2>
        <Line label="Version">{version}</Line>
        <System />
      </section>
    )

  const update = ready(updates)
  // An update that can't be used is deleted, with its line.
  const checkError = errorAt("check") || (update ? "" : errorAt("install"))
  const left = state.installedHistory.find((entry) => entry.version === version)?.rolledBackFromVersion
  return (
    <section ref={section}>
      <h2>Updates</h2>
      <Line
        label="Current version"
        buttons={
          <button disabled={!!doing} onClick={() => run(check, "check")}>
            Check for updates
          </button>
        }
        note={
          doing
            ? `${doing}…`
            : newest
              ? "You have the latest version."
              : failed && <span role="alert">Automatic check failed: {failed}</span>
        }
        error={checkError}
      >
        {version}
      </Line>
      <System />
      {left && (
        <p role="alert">
          Version {plain(left)} failed to start three times, so vostel went back to this version.
        </p>
      )}
      {update && (
        <>
          <Line
            label="New version"
            buttons={
              <button disabled={!!doing} onClick={() => run(install, "install")}>
                Restart to update
              </button>
            }
            note={
              <>
                {hasFailedHere(updates, update.targetVersion) && (
                  <span role="alert">This version failed to start on this computer before. </span>
                )}
                <Losses />
              </>
            }
            error={errorAt("install")}
          >
            <State is="done" /> {plain(update.targetVersion)},{" "}
            {installed === update.targetVersion ? "installed" : "ready to install"}
          </Line>
          {update.notes && (
            <Group label="What’s new">
              <p>{plainLines(update.notes, 2000)}</p>
            </Group>
          )}
        </>
      )}
      <Line
        label="Diagnostics"
        note="A report contains the two version numbers and their channel, the number of failed starts, the time, the type of system and a random ID for this installation."
        error={errorAt("reports")}
      >
        <Check
          label="Report updates that fail to start"
          checked={state.telemetryOptIn}
          change={(allowed) => run(() => allowReports(allowed), "reports")}
        />
      </Line>
    </section>
  )
}

/** The operating system of this computer. */
function System() {
  const [system, setSystem] = useState("")
  useEffect(() => void call("system_os_label").then(setSystem, () => {}), [])
  return <Line label="This computer">{plain(system)}</Line>
}

/** Marks the settings in the navigation while an update is ready, unless that release failed to start before. */
export function ReadyUpdate() {
  const updates = useUpdates()
  const update = ready(updates)
  return update && !hasFailedHere(updates, update.targetVersion) && <small>update</small>
}

const second = 1000

/** What a restart would stop now. */
function Losses() {
  const [text, setText] = useState("")
  useEffect(() => {
    const refresh = async () => setText(losses(await call("update_get_runtime_activity_snapshot")))
    refresh()
    const timer = setInterval(refresh, 2 * second)
    return () => clearInterval(timer)
  }, [])
  return text
}

import { call } from "../../backend"
import { chooseBackup } from "../../start/backup"
import { Line, Path } from "../../ui/Line"
import { useActions } from "../../ui/actions"
import { Check, Group } from "../../ui/Form"
import { State } from "../../ui/State"
import { folderOf } from "../../ui/paths"
import { moment } from "../../ui/text"
import { useAction } from "../../ui/useAction"
import type { SectionProps } from "../../workspace/pages"
import { UnreadableEntries } from "../Unreadable"
import { goHome } from "../home"
import { AutomaticBackups, SaveBackup, useSaved } from "./NewBackups"
import { backUp, loadBackups, useBackups } from "./daily"

export function BackupSettings({ userId, openPanel }: SectionProps) {
  const { status, running, failed, unreadable } = useBackups()
  const { run, errorAt } = useAction()
  const elsewhere = () => openPanel((close) => <SaveBackup userId={userId} close={close} />)
  const actions = useActions(() => [[{ label: "Save backup as…", act: elsewhere }]])

  const { autoFolder = null, defaultFolder = null, lastBackupAt = null } = status ?? {}
  const automatic = autoFolder !== null
  const turnOn = (folder: string | null) =>
    openPanel((close) => <AutomaticBackups key={folder} folder={folder} userId={userId} close={close} />)
  const turnOff = async () =>
    useBackups.setState({ status: await call("vault_backup_auto_disable", { expectedUserId: userId }) })

  const chooseFolder = async () => {
    const options = { title: "Choose backup folder", directory: true }
    const folder = await call("dialog.open", { options })
    if (typeof folder === "string") turnOn(folder)
  }
  const restore = async () => {
    const path = await chooseBackup(autoFolder ?? defaultFolder ?? "")
    if (path) await goHome("hosts", { kind: "backup", id: path })
  }

  const again = () => (automatic ? backUp(userId).catch(() => {}) : loadBackups(userId))
  const problem = failed ? `Backup failed: ${failed}` : errorAt("backup")
  return (
    <section ref={actions}>
      <h2>Backups</h2>
      <Group label="Automatic" error={errorAt("automatic")}>
        <Check
          label="Back up daily"
          checked={automatic}
          // The click still moves the focus to the checkbox. The panel's field takes it after that.
          change={(on) => (on ? setTimeout(() => turnOn(defaultFolder)) : run(turnOff, "automatic"))}
        />
      </Group>
      <Line
        label="Folder"
        buttons={<button onClick={() => run(chooseFolder, "folder")}>Choose…</button>}
        error={errorAt("folder")}
        note={
          (autoFolder ?? defaultFolder) === defaultFolder &&
          "Choose a folder on another computer or disk, in case this one is lost."
        }
      >
        <Path path={autoFolder ?? defaultFolder ?? ""} />
      </Line>
      <Line
        label="Last backup"
        buttons={
          <button
            disabled={running}
            onClick={() => (automatic ? run(() => backUp(userId), "backup") : elsewhere())}
          >
            {automatic ? "Back up now" : "Back up now…"}
          </button>
        }
        note={
          (problem || unreadable.length > 0) && !running ? (
            <>
              {problem && <span role="alert">{problem}</span>}
              <UnreadableEntries entries={unreadable} deleted={again} />
            </>
          ) : (
            "You can restore it on any computer with the backup password."
          )
        }
      >
        {running ? "Backing up…" : <Last at={lastBackupAt} />}
      </Line>
      <Line
        label="Restore"
        buttons={
          <button aria-label="Choose backup to restore" onClick={() => run(restore, "restore")}>
            Choose…
          </button>
        }
        note="You can review the contents before anything is restored."
        error={errorAt("restore")}
      >
        From a file
      </Line>
    </section>
  )
}

function Last({ at }: { at: number | null }) {
  const saved = useSaved(({ value }) => value)
  if (at === null) return "Never"
  return (
    <>
      <State is="done" /> {moment(at)}
      {saved?.at === at && (
        <>
          {" in "}
          <Path path={folderOf(saved.path)} />
        </>
      )}
    </>
  )
}

import { spawnSync } from "node:child_process"
import { mkdirSync, readFileSync, readdirSync, symlinkSync, truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"

import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { openTerminal } from "./vault"
import { until } from "./wait"

const differences = (one: string, other: string) =>
  spawnSync("diff", ["-rq", one, other], { encoding: "utf8" }).stdout

/** Opens a folder on the host, beside this computer's home folder. */
async function openFiles(app: App, server: Sshd, folder: string) {
  await openTerminal(app, server)
  await app.strike(`cd ${folder}`, [keys.enter])
  await app.strike([keys.control, keys.shift, "o"])
}

test.concurrent("a folder is uploaded despite a lost connection, and downloaded unchanged", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const images = join(app.home, "images")
  const theirs = join(server.folder, "images")
  for (const folder of [images, theirs, join(app.home, "again")]) mkdirSync(folder)
  for (let file = 0; file < 299; ++file)
    writeFileSync(join(images, `${file}.bin`), Buffer.alloc(file * 97, file))
  writeFileSync(join(images, "film.bin"), "long")
  truncateSync(join(images, "film.bin"), 200_000_000)
  writeFileSync(join(app.home, "again/nothing here"), "")
  writeFileSync(join(theirs, "7.bin"), "somebody’s own")

  await openFiles(app, server, server.folder)
  await app.sees(/images[^]*images/)
  await app.strike(keys.tab, "images", keys.f5, keys.f5) // twice, as impatient users do
  await app.sees("1 conflict")
  const placeOfButton = () =>
    app.run<number>(
      "return document.querySelector('.status-line > button.asks').getBoundingClientRect().left",
    )
  const place = await placeOfButton()
  await app.strike([keys.control, "j"])
  await app.sees("Keep both")
  await app.press("Pause") // below the conflict, which closes then
  await app.press("Resume")
  server.drop()
  await app.strike(keys.escape) // the list of transfers covers the file lists
  await app.press("Reconnect")
  await app.press("1 conflict")
  expect(await placeOfButton()).toBe(place) // whatever the figures beside it say
  await app.press("Replace")
  await app.sees(/Copied to 127.0.0.1\s+images, 300 files/)
  expect(differences(images, theirs)).toBe("")

  await app.strike(keys.escape)
  await app.strike("again", keys.enter)
  await app.sees("nothing here")
  await app.strike(keys.tab, "images", keys.f5)
  await app.sees(/Copied to this computer\s+images, 300 files/)
  expect(differences(images, join(app.home, "again/images"))).toBe("")

  symlinkSync("nowhere", join(server.folder, "broken"))
  await app.strike([keys.control, "r"])
  await app.sees("broken")
  await app.strike("broken", keys.f5)
  await app.sees("Couldn’t copy to this computer")
  server.drop()
  await app.sees("Disconnected")
  await app.strike([keys.control, "j"], keys.enter) // "Retry"
  await until("it didn't reconnect", async () => {
    const state = await app.text()
    return { done: !state.includes("Disconnected"), state }
  })
})

test.concurrent("an upload leaves nothing on the host when the display is gone", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const theirs = join(server.folder, "theirs")
  mkdirSync(theirs)
  writeFileSync(join(app.home, "film.bin"), "long")
  truncateSync(join(app.home, "film.bin"), 4_000_000_000)
  const hostHas = (count: number) =>
    until(`the host never had ${count} files`, async () => {
      const files = readdirSync(theirs)
      return { done: files.length === count, state: files.join() }
    })

  await openFiles(app, server, theirs)
  await app.sees(/film.bin[^]*This folder is empty/)
  await app.strike(keys.tab, "film", keys.f5)
  await hostHas(1)
  app.loseDisplay()
  await hostHas(0)
})

test.concurrent("changes saved in a program are uploaded, unless the host's file has changed", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const notes = join(server.folder, "notes.txt")
  writeFileSync(notes, "one")
  const holds = (text: string) =>
    until(`The host never had ${text}`, async () => {
      const state = readFileSync(notes, "utf8")
      return { done: state === text, state }
    })
  const program = join(app.home, "program")
  const goOn = join(app.home, "go-on")
  const script = `#!/bin/sh
    printf " two" >> "$1"
    until [ -e "${goOn}" ]; do sleep 0.1; done
    printf " three" >> "$1"`
  writeFileSync(program, script, { mode: 0o700 })

  await openFiles(app, server, server.folder)
  await app.sees("notes.txt")
  await app.strike("notes")
  await app.press("Menu")
  await app.press("Open with…")
  await app.answer("Choose program…")
  await app.type("Program", "no-program")
  await app.press("Open")
  await app.sees("\nCouldn’t start no-program: No such file or directory\n")
  await app.type("Program", program)
  await app.press("Open")
  await app.press("1 open file")
  await app.sees(/open\s+notes.txt\s+from 127.0.0.1\s+In program. Saved changes are uploaded./)
  await app.strike(keys.escape)
  await holds("one two")
  server.drop() // the next save reconnects
  writeFileSync(notes, "somebody else’s")
  writeFileSync(goOn, "")
  await app.sees("1 conflict")
  await app.strike([keys.control, keys.shift, "h"])
  await app.sees("New host")
  await app.strike([keys.control, keys.shift, "a"])
  await app.sees("It was also changed on 127.0.0.1.")
  await app.press("Replace")
  await holds("one two three")
})

test.concurrent("an answer is for one conflict, or for a whole folder", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  for (const folder of [server.folder, app.home]) {
    mkdirSync(join(folder, "logs"))
    for (const name of ["a", "b", "c"]) writeFileSync(join(folder, "logs", name), "")
  }
  await openFiles(app, server, server.folder)
  await app.sees(/logs[^]*logs/)
  await app.strike("logs", keys.f5)
  await app.sees("3 conflicts")
  await app.strike([keys.control, "j"])
  await app.sees("Apply to the whole folder")
  const [x, y] = await app.run<[number, number]>(`
    const { x, y } = document.querySelector(".conflict .danger").getBoundingClientRect()
    return [Math.round(x) + 9, Math.round(y) + 9]`)
  app.xdotool("mousemove", x, y, "click", "--repeat", 2, "--delay", 130, 1, "sleep", 1)
  expect(await app.text()).toContain("2 conflicts") // the second click isn't for the next one
  await app.press("Apply to the whole folder")
  await app.press("Replace")
  await app.sees("Copied to this computer")
  await app.strike(keys.escape) // from the folder, which stays selected
  expect(await app.text()).not.toContain("Clear finished")
})

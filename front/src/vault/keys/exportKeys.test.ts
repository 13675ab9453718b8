import { Duplex } from "node:stream"
import { createInflateRaw } from "node:zlib"
import { expect, test, vi } from "vitest"

import { call } from "../../backend"
import { ask } from "../../ui/questions"
import { exportKeys } from "./exportKeys"

vi.mock("../../backend", () => ({ call: vi.fn() }))
vi.mock("../../ui/questions", () => ({ ask: vi.fn() }))

// Node 18 doesn't know the format "deflate-raw" yet, which all web views do.
vi.stubGlobal("DecompressionStream", function () {
  return Duplex.toWeb(createInflateRaw())
})

/** "my_work" as the back end exports it, with a private key that was imported from PuTTY. */
const bundle =
  "UEsDBBQAAAAAAAAAIQC7UfS2EwAAABMAAAALAAAAbXlfd29yay5wdWJzc2gtZWQyNTUxOSBBQUFBIG1lUEsDBBQAAgAIAAAAIQCAyiSwDQAAAKAA" +
  "AAAHAAAAbXlfd29yaysoyixLLElVKBikNABQSwMEFAAAAAAAAAAhABSfBQUFAAAABQAAAAsAAABteV93b3JrLnBwa1B1VFRZUEsBAj8DFAAAAAAA" +
  "AAAhALtR9LYTAAAAEwAAAAsAAAAAAAAAAAAAALaBAAAAAG15X3dvcmsucHViUEsBAj8DFAACAAgAAAAhAIDKJLANAAAAoAAAAAcAAAAAAAAAAAAA" +
  "ALaBPAAAAG15X3dvcmtQSwECPwMUAAAAAAAAACEAFJ8FBQUAAAAFAAAACwAAAAAAAAAAAAAAtoFuAAAAbXlfd29yay5wcGtQSwUGAAAAAAMAAwCn" +
  "AAAAnAAAAAAA"

const certificate = "ssh-ed25519-cert-v01@openssh.com AAAA me"

/** A folder with these files. */
function standIn(files: Record<string, { content: string; permissions?: number }>) {
  const answers: Record<string, (args: any) => unknown> = {
    local_get_home_dir: () => "/home/me",
    "dialog.open": () => "/keys/",
    vm_export_key_bundle: () => ({ data: bundle, filename: "my_work.zip" }),
    vm_get_entry_data: () => ({ certificate }),
    local_get_path_info: ({ path }) => (path in files ? {} : null),
    local_write_text_file: ({ path, ...file }) => (files[path] = file),
  }
  vi.mocked(call).mockImplementation(async (command, args?: object) => answers[command]!(args) as never)
  return files
}

test("a key is exported under the chosen name with its certificate, and only the user can read private files", async () => {
  const files = standIn({})
  expect(await exportKeys([{ entryId: "key" }, { entryId: "key", fileName: "work-2" }])).toBe(
    "Exported 2 keys to /keys.",
  )
  const written = {
    "": { content: "private ".repeat(20), permissions: 0o600 },
    ".pub": { content: "ssh-ed25519 AAAA me" },
    "-cert.pub": { content: `${certificate}\n` },
    ".ppk": { content: "PuTTY", permissions: 0o600 },
  }
  expect(files).toEqual(
    Object.fromEntries(
      ["my_work", "work-2"].flatMap((name) =>
        Object.entries(written).map(([end, file]) => [`/keys/${name}${end}`, file]),
      ),
    ),
  )
})

test("an export replaces files only if the user agrees", async () => {
  const files = standIn({ "/keys/my_work": { content: "old" } })
  vi.mocked(ask).mockResolvedValueOnce(false)
  expect(await exportKeys([{ entryId: "key" }])).toBe("")
  expect(files).toEqual({ "/keys/my_work": { content: "old" } })
  expect(vi.mocked(ask).mock.calls[0]![0].title).toBe("Replace my_work?")

  vi.mocked(ask).mockResolvedValueOnce(true)
  await exportKeys([{ entryId: "key" }])
  expect(files["/keys/my_work"]!.content).toContain("private")
})

import { expect, test, vi } from "vitest"

import { call } from "../../backend"
import { chooseKeyFiles } from "./newKey"

vi.mock("../../backend", () => ({ call: vi.fn() }))

const files: Record<string, string> = {
  "/keys/id": "PRIVATE",
  "/keys/id.pub": "ssh-ed25519 AAAA",
  "/keys/id-cert.pub": "ssh-ed25519-cert-v01@openssh.com AAAA\n",
  "/keys/other-cert.pub": "ssh-ed25519-cert-v01@openssh.com BBBB\n",
  "/keys/plain": "PRIVATE",
  "/keys/odd": "PRIVATE",
}

test.each([
  ["the one beside it", ["/keys/id"], "ssh-ed25519-cert-v01@openssh.com AAAA"],
  ["the one chosen with it", ["/keys/other-cert.pub", "/keys/id"], "ssh-ed25519-cert-v01@openssh.com BBBB"],
  ["the one chosen after it", ["/keys/id", "/keys/other-cert.pub"], "ssh-ed25519-cert-v01@openssh.com BBBB"],
  ["none if there is none", ["/keys/plain"], ""],
  ["none if it's broken", ["/keys/odd"], ""],
])("a chosen key file gets the right certificate: %s", async (_, paths, certificate) => {
  const answers: Record<string, (args: any) => unknown> = {
    local_get_home_dir: () => "/home/me",
    "dialog.open": () => paths,
    local_read_text_file: ({ path }) => files[path],
    ssh_check_companion_certificate({ keyFilePath }) {
      if (keyFilePath === "/keys/odd") throw "Failed to parse companion certificate"
      const content = files[`${keyFilePath}-cert.pub`]
      return content ? { content } : null
    },
  }
  vi.mocked(call).mockImplementation(async (command, args?: object) => answers[command]!(args) as never)
  expect(await chooseKeyFiles()).toMatchObject({ privateKey: "PRIVATE", certificate })
})

import { Terminal } from "@xterm/xterm"
import { expect, test } from "vitest"

import { TypedLine } from "./typedLine"

/** What is typed, and what the host then prints. */
type Step = [typed: string, printed: string]
const prompt: Step = ["", "$ "]
const typed: Step = ["rm x", "rm x"]
const pager: Step = ["git log\r", "git log\r\ncommit\r\n:"]

test.each<[string, boolean, ...Step[]]>([
  ["an idle prompt", false, prompt],
  ["a typed command", true, prompt, typed],
  ["a command behind the cursor", true, prompt, typed, ["\x01", "\r\x1b[2C"]],
  ["a deleted command", false, prompt, typed, ["\x15", "\r\x1b[2C\x1b[K"]],
  ["an earlier command", true, prompt, ["\x1b[A", "ls"]],
  ["a pasted line", true, prompt, ["\x1b[200~ls\r\x1b[201~", "ls"]],
  ["a command that spans two rows", true, prompt, ["long ".repeat(9), "long ".repeat(9)]],
  ["a password", false, ["", "Password: "], ["secr", ""]],
  ["an open pager", false, prompt, pager, [" j", "\r\x1b[Kauthor\r\n:"]],
  ["a pager that was left", false, prompt, pager, [" j", "\r\x1b[Kauthor\r\n:"], ["q", "\r\x1b[K$ "]],
  ["a prompt with the time", false, ["", "9:59 $ "], pager, [" jq", "\r\x1b[K10:01 $ "]],
  [
    "a prompt with a suggestion",
    false,
    ["", "> \x1b[38G|\r\x1b[2C"],
    ["l", "ls -l\x1b[4D"],
    ["\x7f", "\x1b[D\x1b[5X"],
  ],
  ["the prompt after “Press any key”", false, ["", "Press any key"], ["  x", "\r\nswitch# "]],
  ["a prompt that shows vi’s mode", false, ["", "[I] > "], ["\x1b", "\r[N] > "]],
  ["an editor", false, prompt, ["vi\r", "\x1b[?1049h# x\x1b[H"], ["lihello", "\x1b[Chello"]],
  ["a command in tmux", true, prompt, ["tmux\r", "\x1b[?1049h$ "], typed],
  ["an idle prompt in tmux", false, prompt, ["tmux\r", "\x1b[?1049h$ "], typed, ["\x15", "\r\x1b[2C\x1b[K"]],
  ["a prompt after an editor that was left", false, prompt, ["vi\r", "\x1b[?1049h"], ["q", "\x1b[?1049l% "]],
  ["another prompt after Ctrl+D", false, prompt, ["cat\r", "cat\r\n"], ["x\r", "x\r\n"], ["\x04", "/usr $ "]],
])("%s is half a line: %s", async (_, half, ...steps) => {
  const terminal = new Terminal({ cols: 40, rows: 9, allowProposedApi: true })
  const line = new TypedLine(terminal)
  for (const [keys, output] of steps) {
    if (keys.startsWith("\x1b")) line.type(keys)
    else for (const key of keys) line.type(key)
    if (output) await new Promise<void>((done) => terminal.write(output, done))
  }
  expect(line.isHalf()).toBe(half)
})

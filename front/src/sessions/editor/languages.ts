import { type LanguageSupport, LanguageDescription, type StreamLanguage } from "@codemirror/language"
import { languages } from "@codemirror/language-data"
import type { Text } from "@codemirror/state"

import { nameOf } from "../../ui/paths"
import { configuration, nginx } from "./directives"

/** The language of a text. */
interface Writing {
  name: string
  load: () => Promise<LanguageSupport | StreamLanguage<unknown> | null>
}

const plainText: Writing = { name: "Plain text", load: async () => null }
const known = (name: string) => LanguageDescription.matchLanguageName(languages, name)!
const own = (name: string, language: StreamLanguage<unknown>): Writing => ({
  name,
  load: async () => language,
})

const nginxFile = own("nginx", nginx)
const configurationFile = own("Configuration", configuration)

const systemd = "service|socket|timer|target|mount|automount|path|slice|scope|network|netdev|link"

/** For file names that the library doesn't recognize or gets wrong. The first match applies. */
const byPath: [RegExp, Writing][] = [
  [/\/CMakeLists\.txt$/, known("CMake")],
  [/\.(txt|log)$/i, plainText],
  [
    /nginx[^/]*\.conf$|\/nginx\/(.*\/)?([^/]*\.conf(\.[\w-]+)?|sites-(available|enabled)\/[^/]*)$/i,
    nginxFile,
  ],
  [new RegExp(`\\.(${systemd})$`), own("systemd", configuration)],
  [/\/(Dockerfile|Containerfile)[^/]*$|\.dockerfile$/i, known("Dockerfile")],
  [/\/\.?(bashrc|bash_\w+|profile|zshrc|zshenv|zprofile|kshrc)$|\.(zsh|bats)$/, known("Shell")],
  [/\/\.?(\w+\.)?(ya?ml)\.(j2|tmpl|dist|example)$/i, known("YAML")],
  [/\.(jsonc|json5|webmanifest)$/i, known("JSON")],
  [/\/(Pipfile|Cargo\.lock|poetry\.lock)$/, known("TOML")],
  [
    /\.(conf|cfg|cnf|ini|env|rules|repo|desktop)(\.[\w-]+)?$|\/\.env[^/]*$|\/\.(gitconfig|npmrc|htaccess)$/i,
    configurationFile,
  ],
  [/\/(GNU)?makefile[^/]*$|\.(mk|tf|tfvars)$|\/\.ssh\/config$/i, configurationFile],
]

/** Languages by the first line, for files whose names don't tell. */
const byFirstLine: [RegExp, string][] = [
  [/^#!.*\b(ba|z|k|da)?sh\b/, "Shell"],
  [/^#!.*\bpython/, "Python"],
  [/^#!.*\bperl/, "Perl"],
  [/^#!.*\bruby/, "Ruby"],
  [/^#!.*\bphp|^<\?php/, "PHP"],
  [/^#!.*\bnode/, "JavaScript"],
  [/^<\?xml/, "XML"],
]

export function writingOf(path: string, firstLine: string): Writing {
  const writing =
    byPath.find(([pattern]) => pattern.test(path))?.[1] ??
    LanguageDescription.matchFilename(languages, nameOf(path))
  if (writing) return writing
  const told = byFirstLine.find(([pattern]) => pattern.test(firstLine))
  if (told) return known(told[1])
  if (path.includes("/nginx/")) return nginxFile
  return path.startsWith("/etc/") ? configurationFile : plainText
}

/** Returns one step of indentation, as the text uses it. */
export function indentOf(text: Text, path: string): string {
  for (const line of text.iterLines(1, Math.min(text.lines, 500) + 1)) {
    const [step] = /^(\t| {2,8})(?=\S)/.exec(line) ?? []
    if (step) return step
  }
  if (/makefile$|\.(mk|go)$/i.test(path)) return "\t"
  return /\.(ya?ml|json|html?|xml)$/i.test(path) ? "  " : "    "
}

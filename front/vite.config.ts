/// <reference types="vitest/config" />
import { type Plugin, type Rollup, build, defineConfig } from "vite"

import { boxFont } from "./src/sessions/terminal/boxFont"
import { themeRules } from "./src/ui/colours"

/** Files that are made when the pages are built. The first two give the page its colors before its own script and
 *  stylesheet are loaded. The page's security policy forbids inline ones. */
const made: Record<string, () => string | Uint8Array | Promise<string>> = {
  "theme-boot.js": async () => {
    const input = `${import.meta.dirname}/src/ui/themeBoot.ts`
    const built = await build({
      configFile: false,
      publicDir: false,
      logLevel: "warn",
      build: { write: false, rollupOptions: { input, output: { format: "iife" } } },
    })
    return (built as Rollup.RollupOutput).output[0].code
  },
  "theme-boot.css": themeRules,
  "box-font.ttf": boxFont,
}

const types: Record<string, string> = { js: "text/javascript", css: "text/css", ttf: "font/ttf" }

const madeFiles: Plugin = {
  name: "files made by the build",
  configureServer({ middlewares }) {
    for (const [name, make] of Object.entries(made))
      middlewares.use(`/${name}`, async (_, response) => {
        response.setHeader("Content-Type", types[name.split(".")[1]!]!)
        response.end(await make())
      })
  },
  async generateBundle() {
    for (const [fileName, make] of Object.entries(made))
      this.emitFile({ type: "asset", fileName, source: await make() })
  },
}

/** Escapes all characters that aren't ASCII. For a script that has any, the engine makes a copy of two bytes for each
 *  character, and makes it again whenever it needs a part that hasn't run yet. */
const onlyAscii: Plugin = {
  name: "ASCII scripts",
  generateBundle(_, files) {
    const escaped = (letter: string) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`
    for (const file of Object.values(files))
      if (file.type === "chunk") file.code = file.code.replace(/[^\0-\x7f]/g, escaped)
  },
}

export default defineConfig({
  build: {
    target: "safari18", // the pages run in WebKitGTK only
    modulePreload: { polyfill: false },
    assetsInlineLimit: 0,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 2000,
    emptyOutDir: true,
  },
  plugins: [
    madeFiles,
    onlyAscii,
    {
      name: "stand-in back end",
      apply: "serve",
      transformIndexHtml: () => [
        { tag: "script", attrs: { type: "module", src: "/stand-in/backend.ts" }, injectTo: "head-prepend" },
      ],
    },
  ],
  test: {
    include: ["src/**/*.test.ts", "e2e/**/*.test.ts"],
    setupFiles: ["stand-in/node.ts"],
    testTimeout: 120_000,
    // Real windows miss time limits on a busy computer. ./test names every test that required another try.
    retry: 2,
  },
})

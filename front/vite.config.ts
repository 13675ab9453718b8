/// <reference types="vitest/config" />
import { defineConfig } from "vite"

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

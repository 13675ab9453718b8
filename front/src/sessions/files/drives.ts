import { useEffect } from "react"
import { create } from "zustand"

import { call } from "../../backend"

interface Drive {
  name: string
  path: string
}

/** Folders of this computer that a list can go to at once. */
export const useDrives = create<{ drives: readonly Drive[] }>(() => ({ drives: [] }))

async function load() {
  const [drives, downloads, home] = await Promise.all([
    call("local_get_drives"),
    call("local_get_downloads_dir").catch(() => null), // other windows may not ask
    call("local_get_home_dir"),
  ])
  const named = downloads && downloads !== home ? [{ name: "Downloads", path: downloads }] : []
  useDrives.setState({ drives: [...named, ...drives] })
}

/** Knows the drives anew whenever the user comes back to the window: one may have been plugged in. */
export function useFreshDrives() {
  useEffect(() => {
    load()
    window.addEventListener("focus", load)
    return () => window.removeEventListener("focus", load)
  }, [])
}

import { useEffect } from "react"
import { create } from "zustand"

import { call } from "../../backend"

interface Drive {
  name: string
  path: string
}

/** The drives and folders that a list offers as shortcuts. */
export const useDrives = create<{ drives: readonly Drive[] }>(() => ({ drives: [] }))

async function load() {
  const [drives, downloads, home] = await Promise.all([
    call("local_get_drives"),
    call("local_get_downloads_dir").catch(() => null), // not available in other windows
    call("local_get_home_dir"),
  ])
  const named = downloads && downloads !== home ? [{ name: "Downloads", path: downloads }] : []
  useDrives.setState({ drives: [...named, ...drives] })
}

/** Reloads the drives whenever the window gets the focus, as one may have been plugged in. */
export function useFreshDrives() {
  useEffect(() => {
    load()
    window.addEventListener("focus", load)
    return () => window.removeEventListener("focus", load)
  }, [])
}

import { useEffect, useState } from "react"

import { call } from "../backend"

/** For a place that waits for the back end: says so when that waits for the desktop's keyring. */
export function KeyringWait() {
  const [awaited, setAwaited] = useState(false)
  useEffect(() => {
    const timer = setInterval(async () => setAwaited(await call("keychain.is_awaited")), 500)
    return () => clearInterval(timer)
  }, [])
  return awaited && <p role="status">Waiting for your desktop’s keyring…</p>
}

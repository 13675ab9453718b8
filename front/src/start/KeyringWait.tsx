import { useEffect, useState } from "react"

import { call } from "../backend"

/** Tells the user when the back end is waiting for the desktop's keyring. Shown while a page waits for the back end. */
export function KeyringWait() {
  const [awaited, setAwaited] = useState(false)
  useEffect(() => {
    const timer = setInterval(async () => setAwaited(await call("keychain.is_awaited")), 500)
    return () => clearInterval(timer)
  }, [])
  return awaited && <p role="status">Waiting for your desktop’s keyring…</p>
}

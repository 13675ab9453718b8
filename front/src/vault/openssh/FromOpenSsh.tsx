import { useEffect, useState } from "react"

import { counted } from "../../ui/text"
import { scan, showImport, usualPath } from "./openImport"

/** Offers the hosts of OpenSSH's configuration, if there is one. */
export function FromOpenSsh() {
  const [count, setCount] = useState(0)
  useEffect(() => {
    scan(usualPath).then(
      ({ hosts }) => setCount(hosts.length),
      () => {}, // there is none
    )
  }, [])
  if (!count) return null
  return (
    <>
      Found {counted(count, "host")} in your OpenSSH configuration.{" "}
      <button onClick={showImport}>Import {usualPath}…</button>
    </>
  )
}

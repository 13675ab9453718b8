import { useEffect, useState } from "react"

import { scan, showTakeOver, usualPath } from "./view"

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
      Your OpenSSH configuration names {count}.<button onClick={showTakeOver}>Take over {usualPath} …</button>
    </>
  )
}

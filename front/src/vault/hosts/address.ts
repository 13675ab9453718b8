export interface Address {
  host: string
  username?: string
  port?: number
}

const unquoted = (text: string) => text.replace(/^["'“‘](.*)["'”’]$/, "$1")

/** Options of `ssh` that don't change where it connects to. */
const otherOptions = /(^|\s)-([46AaCfgKkMNnqTtvXxYy]+|[iIcmeE]\s*("[^"]*"|'[^']*'|\S+))(?=\s|$)/g

/** Parses an address as users type and paste it: "root@web-1:2222", "ssh -i key.pem root@web-1 -p 2222",
 *  "sftp://root@[::1]:22". The port may be one that doesn't exist. */
export function parseAddress(text: string): Address {
  let rest = unquoted(text.trim())
  let port: string | undefined
  let username: string | undefined
  if (/^ssh\s/.test(rest)) {
    rest = rest.replace(/^ssh\s+/, "").replace(otherOptions, "")
    rest = rest.replace(/(?:^|\s)-p\s*(\d+)(?=\s|$)/, (_, number) => ((port = number), "")).trim()
    rest = rest.replace(/(?:^|\s)-l\s*(\S+)(?=\s|$)/, (_, name) => ((username = name), "")).trim()
    rest = unquoted(rest)
  }
  // An address with two colons is an IPv6 address without a port.
  const match =
    /^(?:(?:ssh|sftp|scp):\/\/)?(?:([^@\s]+)@)?(?:\[([^\]]+)\]|([^:\s]+|[^:\s]*:[^:\s]*:\S*))(?::(\d*))?\/?$/.exec(
      rest,
    )
  if (!match) return { host: rest }
  const [, user, bracketed, plain, written] = match
  const number = written ?? port
  return {
    host: bracketed ?? plain!,
    ...((user ?? username) && { username: user ?? username }),
    ...(number && { port: Number(number) }),
  }
}

/** Returns what changes in a host when its address is edited: user and port follow the text. What only the former text
 *  named becomes what it was when the form opened. */
export function followAddress(text: string, former: string, begin: Required<Address>): Address {
  const { username, port } = parseAddress(former)
  return {
    ...(username !== undefined && { username: begin.username }),
    ...(port !== undefined && { port: begin.port }),
    ...parseAddress(text),
    host: text,
  }
}

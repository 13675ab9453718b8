export interface Address {
  host: string
  username?: string
  port?: number
}

/** Parses an address as users type and paste it: "root@web-1:2222", "ssh root@web-1 -p 2222", "ssh://root@[::1]:22". */
export function parseAddress(text: string): Address {
  let rest = text.trim()
  let port: string | undefined
  let username: string | undefined
  if (/^ssh\s/.test(rest)) {
    rest = rest.replace(/^ssh\s+/, "")
    rest = rest.replace(/(?:^|\s)-p\s*(\d+)(?=\s|$)/, (_, number) => ((port = number), "")).trim()
    rest = rest.replace(/(?:^|\s)-l\s*(\S+)(?=\s|$)/, (_, name) => ((username = name), "")).trim()
  }
  // An address with two colons is an IPv6 address without a port.
  const match =
    /^(?:ssh:\/\/)?(?:([^@\s]+)@)?(?:\[([^\]]+)\]|([^:\s]+|[^:\s]*:[^:\s]*:\S*))(?::(\d+))?\/?$/.exec(rest)
  if (!match) return { host: rest }
  const [, user, bracketed, plain, written] = match
  const number = Number(written ?? port)
  return {
    host: bracketed ?? plain!,
    ...((user ?? username) && { username: user ?? username }),
    ...(number > 0 && number <= 65535 && { port: number }),
  }
}

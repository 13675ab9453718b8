import { expect, test } from "vitest"

import { followAddress, parseAddress } from "./address"

test.each([
  ["web-1", { host: "web-1" }],
  [" root@web-1 ", { host: "web-1", username: "root" }],
  ["root@web-1.example.com:2222", { host: "web-1.example.com", username: "root", port: 2222 }],
  ["ssh root@web-1 -p 2222", { host: "web-1", username: "root", port: 2222 }],
  ["ssh -p2222 -l admin web-1", { host: "web-1", username: "admin", port: 2222 }],
  ["ssh://root@[fe80::1]:22", { host: "fe80::1", username: "root", port: 22 }],
  ["2001:db8::22", { host: "2001:db8::22" }],
  ["fe80::", { host: "fe80::" }],
  ["root@web-1:", { host: "web-1", username: "root" }], // before the port is typed
  ["web-1:99999", { host: "web-1", port: 99999 }],
  ["ssh -p 0 web-1", { host: "web-1", port: 0 }],
  ["two words", { host: "two words" }],
  ['ssh -i "my key.pem" -A -p 2222 root@web-1', { host: "web-1", username: "root", port: 2222 }],
  ["ssh -J gate root@web-1", { host: "-J gate root@web-1" }], // without its jump host it would be another server
  ["sftp://root@web-1:2222", { host: "web-1", username: "root", port: 2222 }],
  ["“root@web-1”", { host: "web-1", username: "root" }],
])("%j is parsed as an address", (text, address) => expect(parseAddress(text)).toEqual(address))

test.each([
  [["me@web-1:22", "me@web-1:2", "me@web-1:", "me@web-1"], { username: "me", port: 2222 }],
  [["me@web-1:22", "web-3"], { username: "root", port: 2222 }],
  [["web-1", "web-12"], { username: "typed", port: 22 }],
])("after the address was edited like %j, user and port are %j", (texts, expected) => {
  const begin = { host: "", username: "root", port: 2222 }
  let host = { host: "", username: "typed", port: 22 }
  for (const text of texts) host = { ...host, ...followAddress(text, host.host, begin) }
  expect(host).toMatchObject(expected)
})

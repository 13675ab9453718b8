import { expect, test } from "vitest"

import { parseAddress } from "./address"

test.each([
  ["web-1", { host: "web-1" }],
  [" root@web-1 ", { host: "web-1", username: "root" }],
  ["root@web-1.example.com:2222", { host: "web-1.example.com", username: "root", port: 2222 }],
  ["ssh root@web-1 -p 2222", { host: "web-1", username: "root", port: 2222 }],
  ["ssh -p2222 -l admin web-1", { host: "web-1", username: "admin", port: 2222 }],
  ["ssh://root@[fe80::1]:22", { host: "fe80::1", username: "root", port: 22 }],
  ["2001:db8::22", { host: "2001:db8::22" }],
  ["web-1:99999", { host: "web-1" }],
  ["two words", { host: "two words" }],
])("%j is parsed as an address", (text, address) => expect(parseAddress(text)).toEqual(address))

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
  ["web-1:99999", { host: "web-1", port: 99999 }],
  ["ssh -p 0 web-1", { host: "web-1", port: 0 }],
  ["two words", { host: "two words" }],
  ['ssh -i "my key.pem" -A -p 2222 root@web-1', { host: "web-1", username: "root", port: 2222 }],
  ["ssh -J gate root@web-1", { host: "-J gate root@web-1" }], // without its jump host it would be another server
  ["sftp://root@web-1:2222", { host: "web-1", username: "root", port: 2222 }],
  ["“root@web-1”", { host: "web-1", username: "root" }],
])("%j is parsed as an address", (text, address) => expect(parseAddress(text)).toEqual(address))

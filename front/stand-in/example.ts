// A user's hosts, as in vostel's screenshots.

import { exampleForwards } from "./forwards"

const minute = 60_000
const hour = 60 * minute
const day = 24 * hour

interface ExampleHost {
  name: string
  folder: string | null
  address: string
  used?: number
  /** What happens when the user connects. */
  plays?: "changed" | "password"
  more?: object
}

const node = (number: number): ExampleHost => ({
  name: `node-${number}`,
  folder: "DB clusters",
  address: `postgres@10.30.0.${number}`,
})

const hosts: ExampleHost[] = [
  { name: "db", folder: "Staging", address: "deploy@db.staging.example.org", used: day },
  {
    name: "db-1",
    folder: "Production",
    address: "deploy@db-1.production.example.org",
    used: 12 * minute,
    more: {
      authType: "publicKey",
      sshKeyId: "laptop",
      jumpHostIds: ["web-1"],
      tags: ["postgres", "primary"],
      notes: "Primary. Never reboot it during the nightly backup.",
    },
  },
  {
    name: "db-2",
    folder: "Production",
    address: "deploy@db-2.production.example.org",
    used: 2 * hour,
    plays: "changed",
  },
  { name: "db-archive", folder: "Office", address: "backup@10.20.0.14", used: 19 * day },
  { name: "influxdb", folder: "Lab", address: "root@metrics.lab.example.org:2222", used: 5 * day },
  { name: "mariadb-test", folder: "Lab", address: "root@10.20.4.31:2222", used: 31 * day },
  { name: "reports", folder: "Office", address: "mira@reports.db.example.org", used: 3 * day },
  { name: "bench-1", folder: "Lab", address: "dbtest@bench-1.lab.example.org", used: 10 * day },
  { name: "web-1", folder: "Production", address: "deploy@web-1.production.example.org", used: 3 * minute },
  { name: "web-2", folder: "Production", address: "deploy@web-2.production.example.org", used: 4 * minute },
  { name: "web-3", folder: "Production", address: "deploy@web-3.production.example.org", used: 4 * minute },
  { name: "web-4", folder: "Production", address: "deploy@web-4.production.example.org" },
  { name: "nas", folder: "Office", address: "mira@nas.example.org", used: hour },
  {
    name: "mail",
    folder: "Production",
    address: "deploy@mail.example.org",
    plays: "password",
    more: { password: "correct horse", jumpHostIds: ["web-1"] },
  },
  { name: "metrics", folder: "Lab", address: "root@metrics.lab.example.org", used: 6 * day },
  { name: "cache-1", folder: "Production", address: "deploy@cache-1.production.example.org" },
  ...[1, 2, 3, 4, 5, 6].map(node),
]

/** The systems of a folder's hosts, for those that the user has connected to. */
const systems: Record<string, object> = {
  Production: { id: "debian", prettyName: "Debian GNU/Linux 12 (bookworm)" },
  Lab: { id: "ubuntu", prettyName: "Ubuntu 24.04.3 LTS" },
  Office: { id: "freebsd", prettyName: "FreeBSD" },
}

type Put = (
  table: string,
  id: string,
  payload: object,
  place?: Record<string, string | number | null>,
) => void

export function example(put: Put) {
  for (const name of ["Staging", "Production", "Office", "Lab", "DB clusters"])
    put("cache_encrypted_folder", name, { name }, { parentId: null })
  put("cache_encrypted_keys", "laptop", {
    type: "ssh-key",
    label: "Laptop",
    keyType: "ssh-ed25519",
    publicKey: "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIJtu0ZK9zNqS1kf3rVxv8mWk5dM2y6pC4oXlH7bT0uQe mira@laptop",
    fingerprint: "SHA256:2nGVaK6q9xGN0rhQ1sB8eqKcFZ0S8vYUwqQe7oZcTz4",
  })
  put("cache_encrypted_identity", "office", {
    type: "identity",
    label: "Office",
    username: "mira",
    sshKeyId: "laptop",
  })
  for (const { name, folder, address, used, plays, more } of hosts) {
    const [, username, host, port] = /^(\w+)@([^:]+):?(\d*)$/.exec(address)!
    const portForwards = exampleForwards[name]
    const os = used && systems[folder ?? ""]
    const signIn = { username, authType: "password" }
    const payload = { name, host, port: Number(port || 22), ...signIn, portForwards, plays, os, ...more }
    const lastUsedAt = used ? Date.now() - used : null
    put("cache_encrypted_host", name, payload, { folderId: folder, lastUsedAt })
  }
}

import type { ConfigScan, ScannedHost } from "../src/backend"
import type { Answers } from "./part"

const folder = "/home/mira/.ssh"
const address = /^(.+)@([^:]+):?(\d*)$/

const host = (
  name: string,
  to: string,
  { key = "id_ed25519", through, leftOut }: { key?: string; through?: string; leftOut?: string } = {},
): ScannedHost => {
  const [, username, hostname, port] = address.exec(to)!
  return {
    name,
    username: username!,
    hostname: hostname!,
    port: Number(port || 22),
    keyPaths: [`${folder}/${key}`],
    jumpHosts: through ? [through] : [],
    portForwards: [],
    leftOut: leftOut ? [leftOut] : [],
  }
}

const hosts = [
  host("bastion", "mira@bastion.example.org"),
  host("build", "ci@build.example.org:2200", { key: "ci_deploy", through: "bastion" }),
  host("db-backup", "backup@10.20.0.15", { through: "bastion" }),
  host("db-1", "deploy@db-1.production.example.org", { through: "web-1" }),
  host("git", "git@git.example.org"),
  host("grafana", "mira@grafana.lab.example.org", { through: "bastion", leftOut: "RemoteForward" }),
  host("legacy-erp", "admin@192.168.7.9", { key: "id_rsa_old", leftOut: "HostKeyAlias" }),
  host("pi-hall", "pi@10.20.9.3"),
  host("pi-roof", "pi@10.20.9.4"),
  host("proxy-test", "mira@proxy.lab.example.org", { leftOut: "DynamicForward" }),
  host("vault-2", "mira@vault-2.example.org", { through: "bastion" }),
  host("web-1", "deploy@web-1.production.example.org"),
  host("wiki", "mira@wiki.example.org", { through: "bastion" }),
]

const scan: ConfigScan = {
  path: `${folder}/config`,
  hosts,
  keys: ["id_ed25519", "ci_deploy", "id_rsa_old"].map((name) => ({
    path: `${folder}/${name}`,
    exists: true,
    encrypted: name === "id_ed25519",
    fingerprint: `SHA256:${name}`,
    hosts: hosts.flatMap(({ name: host, keyPaths }) => (keyPaths[0]!.endsWith(name) ? host : [])),
  })),
  patterns: ["Host *.internal"],
  matches: [{ line: "Match exec on-vpn", reason: "It would run a program, so it never applies." }],
  skipped: [
    { name: "jump-old", reason: "It is only reached through ProxyCommand, which a host can't keep." },
  ],
  warnings: [],
}

/** The passphrase is "secret". */
export const openssh: Answers = {
  ssh_config_scan({ path }) {
    if (path && path !== scan.path) throw `${path} can't be read: No such file or directory`
    return scan
  },
  ssh_config_seal_key({ input: { path, passphrase, label, personalWorkspaceId = null } }) {
    const key = scan.keys.find((key) => key.path === path)!
    if (key.encrypted && passphrase !== "secret") throw "The passphrase is wrong."
    const { fingerprint } = key
    const payload = { type: "ssh-key", label, keyType: "ssh-ed25519", fingerprint, createdAt: Date.now() }
    const entry = {
      id: crypto.randomUUID(),
      teamId: null,
      personalWorkspaceId,
      encryptedCek: "",
      cekNonce: "",
      encryptedPayload: JSON.stringify(payload),
      payloadNonce: "",
      payloadAad: "",
    }
    return { entry, label, keyType: payload.keyType, fingerprint }
  },
  ssh_check_companion_certificate: ({ keyFilePath }) =>
    keyFilePath.endsWith("ci_deploy")
      ? { content: "ssh-ed25519-cert-v01@openssh.com AAAA ci\n", metadata: { validBefore: 2_000_000_000 } }
      : null,
  ssh_config_export: ({ input: { hosts } }) => ({
    keys: [],
    text: "",
    suggestedFileName: "Personal.conf",
    hosts: hosts.length - 1,
    outsideJumpHosts: [],
    leftOut: [{ name: "mail", reason: "Its address is none that ssh takes." }],
    unreadable: 0,
  }),
  "dialog.save": ({ options }) => `/home/mira/${options.defaultPath}`,
}

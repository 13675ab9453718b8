import type { FileEntry, FileSession, WatchedCopy } from "../src/backend"
import { folderOf, inFolder, nameOf } from "../src/ui/paths"
import { type Answers, refusal } from "./part"

// Simulates files on this computer and on a host, as in vostel's screenshots. "/many" on the host has 100,000 entries.

const home = "/home/mira"
const dist = `${home}/projects/shop/dist`
const shop = "/srv/shop/current/public"

/** Parses when a file was modified: "13:52" is today, "29 Dec 09:31" and "12 Nov" are the latest such days. */
function changed(text: string): number {
  const [, date, time = "12:00"] = /^(\d+ \w+)? ?(\d\d:\d\d)?$/.exec(text)!
  const now = new Date()
  const day = date ? new Date(`${date} ${now.getFullYear()}`) : now
  if (day > now) day.setFullYear(now.getFullYear() - 1)
  const [hours, minutes] = time.split(":").map(Number)
  return day.setHours(hours!, minutes!, 0) / 1000
}

const sizes: Record<string, number> = { B: 1, KB: 1000, MB: 1_000_000 }

/** "name/ | size | modified | owner | permissions": all but the name have defaults. */
function entry(folder: string, line: string, user: string): FileEntry {
  const [title = "", size = "0 B", when = "12 Nov", owner = user, rights] = line
    .split("|")
    .map((part) => part.trim() || undefined)
  const isDir = title.endsWith("/")
  const name = title.replace(/\/$/, "")
  const [count, unit] = size.split(" ")
  return {
    name,
    path: inFolder(folder, name),
    isDir,
    ...(!isDir && { size: Number(count) * sizes[unit!]! }),
    modified: changed(when),
    permissions: rights ?? (isDir ? "rwxr-xr-x" : "rw-r--r--"),
    isHidden: name.startsWith("."),
    uid: owner === "root" ? 0 : 1000,
    owner,
  }
}

const site = (now: string, then: string) => [
  `assets/||${now}`,
  "fonts/",
  `images/||${now}`,
  "locales/||18 Dec",
  ...(then ? ["uploads/||14:01|www-data|rwxrwxr-x"] : []),
  "404.html|3.1 KB|18 Dec",
  "apple-touch-icon.png|8.4 KB",
  "browserconfig.xml|281 B",
  `checkout.html|${then ? 13.9 : 14.2} KB|${now}`,
  "favicon.ico|15.0 KB",
  then ? `index.html|22.5 KB|${now}` : "humans.txt|412 B|4 Mar",
  then ? "maintenance.html.off|1.2 KB|2 Sep" : `index.html|22.7 KB|${now}`,
  "manifest.webmanifest|702 B",
  "offline.html|2.8 KB|18 Dec",
  "robots.txt|96 B|4 Mar",
  `search-index.json|${then ? 4.8 : 4.9} MB|${now}`,
  `service-worker.js|31.6 KB|${now}`,
  `sitemap.xml|${then ? 187.9 : 188.3} KB|${now}`,
  `version.json|58 B|${now}`,
]

const nginx = [
  "conf.d/||18 Dec",
  "modules-enabled/||2 Sep",
  "sites-available/||18 Dec",
  "sites-enabled/||18 Dec",
  "snippets/||2 Sep",
  "tls/||11 Dec||rwx------",
  "fastcgi.conf|1.1 KB|14 Mar",
  "fastcgi_params|1.0 KB|14 Mar",
  "mime.types|5.3 KB|14 Mar",
  "nginx.conf|1.9 KB|13:40",
  "proxy_params|180 B|14 Mar",
  "shop.htpasswd|137 B|11 Dec",
  "uwsgi_params|664 B|14 Mar",
]

const server = [
  "ansible/||11 Dec",
  "nginx/||13:38",
  "systemd/||2 Sep",
  ".env.example|604 B|18 Dec",
  "shop-2026-12-30.tar.gz|4.1 MB|18 Dec",
  "deploy.sh|2.4 KB|18 Dec|mira|rwxr-xr-x",
  "Makefile|1.3 KB|2 Sep",
  "README.md|5.8 KB|18 Dec",
]

/** The folders of one side of the file browser, by their paths. */
class Tree {
  private readonly folders = new Map<string, FileEntry[]>([["/", []]])

  constructor(
    private readonly user: string,
    contents: Record<string, string[]>,
  ) {
    for (const [path, lines] of Object.entries(contents)) {
      this.ensure(path)
      const owner = path.startsWith("/etc") ? "root" : user
      this.folders.set(
        path,
        lines.map((line) => entry(path, line, owner)),
      )
    }
  }

  list(path: string) {
    const entries = this.folders.get(path)
    if (path.endsWith("/private"))
      throw refusal("noPermission", "Failed to list directory: IO error: Permission denied")
    const folders = folderOf(path)
    const isEmpty = this.folders.get(folders)?.some((entry) => entry.path === path && entry.isDir)
    if (!entries && !isEmpty) throw "Failed to list directory: IO error: No such file"
    return { path, entries: entries ?? [] }
  }

  look(path: string) {
    return this.siblings(path).find((entry) => entry.path === path) ?? null
  }

  make(path: string, isDir: boolean) {
    if (this.look(path)) throw "Failed to create: IO error: Failure"
    const name = nameOf(path)
    const made = entry("", name + (isDir ? "/" : ""), this.user)
    this.put({ ...made, path, modified: Date.now() / 1000 })
  }

  rename(from: string, to: string) {
    const old = this.look(from)
    if (!old || this.look(to)) throw "Failed to rename: IO error: Failure"
    this.remove(from)
    this.put({ ...old, path: to, name: nameOf(to) })
  }

  remove(path: string) {
    const siblings = this.siblings(path)
    siblings.splice(
      siblings.findIndex((entry) => entry.path === path),
      1,
    )
  }

  private siblings(path: string) {
    return this.ensure(folderOf(path))
  }

  private put(made: FileEntry) {
    const siblings = this.siblings(made.path)
    siblings.push(made)
    siblings.sort((a, b) => Number(b.isDir) - Number(a.isDir) || (a.name < b.name ? -1 : 1))
  }

  private ensure(path: string): FileEntry[] {
    const known = this.folders.get(path)
    if (known) return known
    const made: FileEntry[] = []
    this.folders.set(path, made)
    const parent = this.ensure(folderOf(path))
    if (!parent.some((entry) => entry.path === path))
      parent.push(entry(folderOf(path), `${nameOf(path)}/`, this.user))
    return made
  }
}

const archive = [
  { path: "shop/", isDir: true },
  { path: "shop/index.html", isDir: false, size: 22_700 },
  ...Array.from({ length: 40 }, (_, index) => ({
    path: `shop/images/lamp-brass-${index + 1}.webp`,
    isDir: false,
    size: 31_600 + index * 997,
  })),
]

const many = () =>
  Array.from({ length: 100_000 }, (_, index) => `file ${String(index).padStart(6, "0")}|${index} B`)

export const files = (): Answers => {
  const here = new Tree("mira", { [dist]: site("13:52", ""), [`${home}/projects/shop/server`]: server })
  const there = new Tree("deploy", {
    [shop]: site("29 Dec 09:31", "then"),
    "/etc/nginx": nginx,
    "/home/deploy": [],
    "/many": many(),
    "/srv/private": [],
  })
  const session = (sessionId: string, isRoot = false): FileSession => ({
    sessionId,
    remoteHome: "/home/deploy",
    hostname: "web-1.production.example.org",
    username: "deploy",
    port: 22,
    privilegeMode: isRoot ? "elevated" : "standard",
    ...(isRoot && { elevatedVia: "sudo" }),
  })
  const copies: WatchedCopy[] = []
  const all = { canCreateZip: true, canExtractZip: true, canCreateTarGz: true, canExtractTar: true }
  return {
    local_get_home_dir: () => home,
    local_list_dir: ({ path }) => here.list(path === "~" ? dist : path),
    local_get_path_info: ({ path }) => here.look(path),
    local_create_dir: ({ path }) => here.make(path, true),
    local_create_file: ({ path }) => here.make(path, false),
    local_rename: ({ from, to }) => here.rename(from, to),
    local_delete: ({ path }) => here.remove(path),
    "local.has_trash": () => true,
    "local.trash": ({ path }) => here.remove(path),
    local_get_downloads_dir: () => `${home}/Downloads`,
    local_get_drives: () => [
      { name: "/", path: "/" },
      { name: "backup", path: "/media/mira/backup" },
    ],
    local_list_archive_contents: () => archive,
    sftp_list_archive_contents: () => archive.map(({ path, isDir }) => ({ path, isDir })),
    sftp_open_with_external({ sessionId, remotePath, programPath }) {
      const localPath = `/tmp/${nameOf(remotePath)}`
      const state = "same"
      copies.push({ watchId: crypto.randomUUID(), sessionId, remotePath, localPath, programPath, state })
      return copies.at(-1)!
    },
    sftp_list_file_watchers: ({ sessionId }) => copies.filter((copy) => copy.sessionId === sessionId),
    "sftp.list_unsaved_copies": () => [],
    "local.stop_deleting": () => {},
    "sftp.stop_deleting": () => {},
    "sftp.stop_opening": () => {},
    sftp_stop_file_watcher: ({ watchId }) =>
      void copies.splice(
        copies.findIndex((copy) => copy.watchId === watchId),
        1,
      ),
    sftp_get_session_state: () => shop,
    sftp_list_dir: ({ path }) => there.list(path),
    sftp_check_exists: ({ path }) => there.look(path),
    sftp_mkdir: ({ path }) => there.make(path, true),
    sftp_create_file: ({ path }) => there.make(path, false),
    sftp_rename: ({ from, to }) => there.rename(from, to),
    sftp_delete: ({ path }) => there.remove(path),
    sftp_enable_elevation: ({ sessionId, password }) =>
      password === "secret"
        ? { status: "elevated", session: session(sessionId, true) }
        : { status: password === undefined ? "passwordRequired" : "wrongPassword" },
    sftp_disable_elevation: ({ sessionId }) => session(sessionId),
    sftp_archive_probe_capabilities: () => ({ ...all, canExtractTarGz: true, canExtractTarBz2: true }),
  }
}

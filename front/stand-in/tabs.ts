import type { PaneNode, SessionTab } from "../src/backend"
import { noMetadata, state } from "./workspace"

// The tabs in vostel's screenshots, with the output of their terminals.

const folder = "/srv/shop"
const prompt = (host: string, where = folder) => `\x1b[92mdeploy@${host}\x1b[0m:\x1b[94m${where}\x1b[0m$ `

const log = `5f1c2ab Show delivery times in the cart
91d04e7 Wait 150 ms for the card service, not 2 s
0c7be13 Lamps: larger pictures
e2a9f55 Search: find by colour
7733d0c Sitemap: leave out drafts
b81a6f2 Checkout: keep the address when the card is refused
3de5c90 nginx: cache assets for a year
f04417b Orders: print in one column
a6c8e2d Fix the time zone of invoices
18b9f3e Products: sort by stock first
c95d7a4 Ruby 3.2
62fe0b8 Log the card service’s answer`.replace(/^\w+/gm, "\x1b[33m$&\x1b[0m")

const releases = ["18 10:12", "22 16:40", "29 09:31", "31 13:58"]
  .map((time) => `drwxr-xr-x 7 deploy deploy 4096 Dec ${time} \x1b[94m2026-12-${time.slice(0, 2)}\x1b[0m`)
  .join("\n")

/** The output of a deployment on one of the web servers. */
const release = (host: string, answer: string, uptime: string) =>
  `${prompt(host)}readlink current
releases/2026-12-29
${prompt(host)}ls -l releases
total 16
${releases}
${prompt(host)}ln -sfn releases/2026-12-31 current
${prompt(host)}sudo nginx -t
nginx: the configuration file /etc/nginx/nginx.conf syntax is ok
nginx: configuration file /etc/nginx/nginx.conf test is successful
${prompt(host)}sudo systemctl reload nginx
${prompt(host)}curl -sI localhost | head -4
HTTP/1.1 ${answer}
${prompt(host)}uptime
 14:02:19 up ${uptime}
${prompt(host)}`

const answered = (status: string, type: string) =>
  `${status}\nServer: nginx/1.22.1\nDate: Thu, 31 Dec 2026 14:02:11 GMT\nContent-Type: ${type}`
const good = answered("200 OK", "text/html; charset=utf-8")
const bad = answered("\x1b[91m502\x1b[0m Bad Gateway", "text/html")

const database = `${prompt("db-1", "~")}df -h /var/lib/postgresql
Filesystem      Size  Used Avail Use% Mounted on
/dev/nvme1n1p1  1.8T  1.2T  511G  71% /var/lib/postgresql
${prompt("db-1", "~")}psql shop
psql (15.14 (Debian 15.14-0+deb12u1))
Type "help" for help.

shop=> select state, count(*) from pg_stat_activity where datname = 'shop' group by 1;
        state        | count
---------------------+-------
 active              |     4
 idle                |    31
 idle in transaction |     2
(3 rows)

shop=> select pid, now() - xact_start as age, left(query, 48) from pg_stat_activity
shop-> where state = 'idle in transaction' order by 2 desc;
  pid   |       age       |                       left
--------+-----------------+--------------------------------------------------
 418823 | 00:11:52.204417 | UPDATE stock SET reserved = reserved + 1 WHERE i
 419002 | 00:00:00.310245 | SELECT id, total FROM orders WHERE customer = $1
(2 rows)

shop=> select pg_terminate_ba`

/** The session that asks for a password as soon as the page is loaded. */
export const asking = "example-mail"

/** Opens the tabs, and returns the output of their sessions. */
export function exampleTabs(): Map<string, string> {
  const printed = new Map<string, string>()
  const tab = (id: string, title: string, more: Partial<SessionTab> = {}): SessionTab => ({
    id,
    type: "ssh",
    title,
    status: "connected",
    hostId: title,
    sshSessionId: id,
    sftpSessionId: null,
    metadata: { ...noMetadata, username: "deploy", hostname: `${title}.example.org`, port: 22 },
    createdAt: 0,
    panes: null,
    unsaved: false,
    silent: false,
    ...more,
  })
  const terminal = (id: string, title: string, text: string, more: Partial<SessionTab> = {}) => {
    printed.set(id, `${text.replaceAll("\n", "\r\n")}\x1b[?25h`) // with a cursor
    const made = tab(id, title, more)
    if (text.includes(folder)) made.metadata.currentDirectory = folder
    return made
  }
  const leaf = (tabId: string): PaneNode => ({ kind: "leaf", tabId })
  const group: PaneNode = {
    kind: "split",
    id: "columns",
    orientation: "row",
    ratio: 0.55,
    first: leaf("group-1"),
    second: {
      kind: "split",
      id: "rows",
      orientation: "column",
      ratio: 0.5,
      first: leaf("group-2"),
      second: leaf("group-3"),
    },
  }
  const panes = { root: group, broadcast: false, name: "Web servers", inUse: null }
  const calm = (load: string) => `41 days,  ${load}`
  const tabs = [
    terminal("web", "web-1", `${prompt("web-1")}git log --oneline -12\n${log}\n${prompt("web-1")}`),
    terminal(
      "group-1",
      "web-1",
      release("web-1", good, calm("3:07,  1 user,  load average: 0.38, 0.42, 0.40")),
      { panes },
    ),
    terminal("database", "db-1", database, { status: "error" }),
    tab("files", "nas", {
      type: "sftp",
      sshSessionId: null,
      sftpSessionId: "nas",
      metadata: { ...noMetadata, username: "deploy", remoteHome: "/home/deploy" },
    }),
    tab("mail", "mail", { status: "connecting", sshSessionId: asking }),
  ]
  const inside = [
    terminal(
      "group-2",
      "web-2",
      release("web-2", good, calm("2:58,  1 user,  load average: 0.51, 0.47, 0.44")),
    ),
    terminal(
      "group-3",
      "web-3",
      release("web-3", bad, "6 days, 21:14,  1 user,  load average: 2.91, 1.80, 0.97"),
    ),
  ]
  for (const made of [...tabs, ...inside]) state.tabs[made.id] = made
  state.windows.main!.tabIds = tabs.map(({ id }) => id)
  return printed
}

import type { FileEntry } from "../src/backend"
import type { Answers, Emit } from "./part"
import { state } from "./workspace"

const shop = `# The shop, behind the balancer. Deployed by hand on 18 December.
upstream shop_app {
    server 127.0.0.1:8101 max_fails=2;
    server 127.0.0.1:8102 max_fails=2;
    keepalive 32;
}

server {
    listen 443 ssl http2;
    server_name shop.example.org;

    ssl_certificate     /etc/nginx/tls/shop.pem;
    ssl_certificate_key /etc/nginx/tls/shop.key;

    root /srv/shop/current/public;
    client_max_body_size 8m;

    location / {
        try_files $uri @app;
    }

    location /assets/ {
        expires 1y;
        add_header Cache-Control "public, immutable";
    }

    location @app {
        proxy_pass http://shop_app;
        proxy_set_header Host $host;
        proxy_set_header X-Forwarded-For $proxy_add_x_forwarded_for;
        proxy_read_timeout 30s;
    }
}
`

/** Files that were saved in an editor. All other files contain an example. */
const texts = new Map<string, { content: string; modified: number }>()
const unsaved = new Map<string, string[]>()

const textAt = (path: string) => texts.get(path) ?? { content: shop, modified: 1_700_000_000 }
const write = ({ path, content }: { path: string; content: string }) =>
  void texts.set(path, { content, modified: Math.floor(Date.now() / 1000) })

/** Reads and writes text files, and describes those that `files` doesn't have or that were saved here. */
export const editor = (emit: Emit, files: Answers): Answers => {
  const keep = (tabId: string, pieces: string[]) => {
    unsaved.set(tabId, pieces)
    state.tabs[tabId]!.unsaved = pieces.length > 0
    emit("session-tab-updated", { version: ++state.version })
  }
  const entry = (path: string): FileEntry => {
    const { content, modified } = textAt(path)
    return { name: path, path, isDir: false, isHidden: false, size: content.length, modified }
  }
  const look = (command: "sftp_check_exists" | "local_get_path_info") => (args: { path: string }) =>
    (!texts.has(args.path) && files[command]?.(args)) || entry(args.path)
  return {
    ...files,
    sftp_check_exists: look("sftp_check_exists"),
    local_get_path_info: look("local_get_path_info"),
    sftp_read_file: ({ path }) => textAt(path).content,
    local_read_text_file: ({ path }) => textAt(path).content,
    sftp_write_file: write,
    local_write_text_file: write,
    session_get_unsaved: ({ tabId }) => unsaved.get(tabId) ?? [],
    session_keep_unsaved: ({ tabId, pieces }) => keep(tabId, pieces),
    session_add_unsaved: ({ tabId, piece }) => keep(tabId, [...(unsaved.get(tabId) ?? []), piece]),
  }
}

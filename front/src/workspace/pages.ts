import type { PanelContent } from "../ui/pagePanel"

/** What the pages of home get from the window. */
export interface PageProps {
  userId: string
  /** Opens a terminal on a host, in a tab of its own. */
  openHost: (id: string) => unknown
  /** The same in a new tab that is waiting for a host, if it still is. */
  openHostIn: (tab: string, id: string) => unknown
  /** The same, with an identity that the user chooses for this connection. */
  openHostAs: (id: string) => unknown
  /** Opens a host's files, in a tab of their own. */
  openFiles: (id: string) => unknown
  /** Shows what AI agents may do on a host, or on the hosts of a folder. */
  shareWithAgents: (target: { kind: "host" | "folder"; id: string }) => unknown
}

/** What the sections of the settings get from their page. */
export interface SectionProps {
  userId: string
  /** Shows a panel beside the settings. */
  openPanel: (content: PanelContent) => unknown
}

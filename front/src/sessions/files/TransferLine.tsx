interface TransferLineProps {
  sessionId: string
  /** The host's name. */
  host: string
}

/** What is being copied, in the line at the bottom. It opens into the queue. */
export function TransferLine(_: TransferLineProps) {
  return <footer className="status-line" />
}

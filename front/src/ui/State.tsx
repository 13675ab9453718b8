import type { ReactNode } from "react"

import "./State.css"

const line = { stroke: "currentColor" }
const area = { fill: "currentColor" }
const cross = <path d="M3.6 3.6l6.8 6.8M10.4 3.6l-6.8 6.8" {...line} strokeWidth={2.2} />

const shapes = {
  open: <circle cx={7} cy={7} r={4} {...area} />,
  running: (
    <>
      <circle cx={7} cy={7} r={4.2} {...line} strokeWidth={1.6} />
      <path d="M7 3a4 4 0 0 1 0 8z" {...area} />
    </>
  ),
  waiting: <circle cx={7} cy={7} r={4.2} {...line} strokeWidth={1.6} strokeDasharray="1.6 2.8" />,
  paused: <path d="M4.9 3v8M9.1 3v8" {...line} />,
  asks: (
    <>
      <rect x={0.5} y={0.5} width={13} height={13} rx={2.5} {...area} />
      <path
        d="M5.2 5.6a1.8 1.8 0 1 1 2.9 1.5c-.8.6-1.1.9-1.1 1.7M7 10v1.4"
        stroke="var(--background)"
        strokeWidth={1.5}
      />
    </>
  ),
  lost: cross,
  failed: cross,
  stopped: <circle cx={7} cy={7} r={4.2} {...line} strokeWidth={1.6} />,
  done: <path d="M2.8 7.6l2.8 2.8 5.4-6.4" {...line} />,
  unsaved: <path d="M7 2.6v8.8M3.2 4.8l7.6 4.4M10.8 4.8l-7.6 4.4" {...line} strokeWidth={1.8} />,
  changed: (
    <>
      <path d="M7 1.2l6.4 11.6H.6z" {...area} />
      <path d="M7 5.4v3.4M7 10v1.5" stroke="var(--background)" strokeWidth={1.5} />
    </>
  ),
  rang: (
    <path
      d="M7 1.2c-2.2 0-3.7 1.6-3.7 3.8 0 2.7-.9 3.6-1.7 4.6h10.8c-.8-1-1.7-1.9-1.7-4.6 0-2.2-1.5-3.8-3.7-3.8zM5.3 10.9a1.8 1.8 0 0 0 3.4 0z"
      {...area}
    />
  ),
} satisfies Record<string, ReactNode>

/** A state is shown as an icon with a word beside it. The word has a class with the state's name. */
export type StateName = keyof typeof shapes

export const State = ({ is }: { is: StateName }) => (
  <svg className={`state ${is}`} viewBox="0 0 14 14" aria-hidden>
    {shapes[is]}
  </svg>
)

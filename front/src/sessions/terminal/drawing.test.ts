import type { Terminal } from "@xterm/xterm"
import { afterEach, expect, test, vi } from "vitest"

import { contrastInverseText, drawRarely } from "./drawing"

afterEach(() => void vi.useRealTimers())

test("draws all changes together a few times a second, and each at once when the user looks", () => {
  vi.useFakeTimers()
  const refresh = vi.fn()
  const core = { _renderService: { _renderDebouncer: { refresh } } }
  let beside = true
  drawRarely({ rows: 24, _core: core } as unknown as Terminal, () => beside)
  const frames = core._renderService._renderDebouncer
  for (const row of [7, 5, 9]) frames.refresh(row, row, 24)
  expect(refresh).not.toHaveBeenCalled()
  vi.advanceTimersByTime(250)
  expect(refresh.mock.calls).toEqual([[5, 9, 24]])

  beside = false
  frames.refresh(3, 3, 24)
  expect(refresh).toHaveBeenLastCalledWith(3, 3, 24)
})

test("measures the contrast of inverse text with the color that it's drawn in", () => {
  const [text, ground, red] = [{}, {}, {}]
  const measure = vi.fn()
  const rows = {
    _themeService: { colors: { foreground: text, background: ground } },
    _applyMinimumContrast: measure,
  }
  contrastInverseText({ _core: { _renderService: { _renderer: { value: { _rowFactory: rows } } } } } as never)
  const span = {} as HTMLElement
  const measured = (isInverse: number, colour: object) => {
    rows._applyMinimumContrast(span, red, colour, { isInverse: () => isInverse })
    return measure.mock.lastCall![2]
  }
  expect(measured(1, text)).toBe(ground)
  expect(measured(1, red)).toBe(red)
  expect(measured(0, text)).toBe(text)
})

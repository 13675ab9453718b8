import { afterEach, expect, test, vi } from "vitest"

import { contrastText, drawRarely } from "./drawing"

afterEach(() => void vi.useRealTimers())

test("draws a few times a second while the user looks elsewhere, and then with each frame", () => {
  vi.useFakeTimers()
  const window = { requestAnimationFrame: vi.fn(), cancelAnimationFrame: vi.fn() }
  const debouncer = { _coreBrowserService: { window } }
  let pause = 250
  const core = { _renderService: { _renderDebouncer: debouncer } }
  drawRarely({ _core: core, buffer: { onBufferChange: vi.fn() } } as never, () => pause)
  const frames = debouncer._coreBrowserService.window
  const draw = vi.fn()
  frames.requestAnimationFrame(draw)
  vi.advanceTimersByTime(250)
  expect(draw).toHaveBeenCalledTimes(1)
  frames.cancelAnimationFrame(frames.requestAnimationFrame(draw))
  vi.advanceTimersByTime(250)
  expect(draw).toHaveBeenCalledTimes(1)

  pause = 0
  frames.requestAnimationFrame(draw)
  expect(window.requestAnimationFrame).toHaveBeenCalledWith(draw)
})

test("gives only text on the theme's own background more contrast, and treats boxes as text", () => {
  const [text, ground, red] = [{}, {}, {}]
  const measure = vi.fn()
  const rows = { _themeService: { colors: { background: ground } }, _applyMinimumContrast: measure }
  contrastText({ _core: { _renderService: { _renderer: { value: { _rowFactory: rows } } } } } as never)
  rows._applyMinimumContrast({}, red, text, { getCode: () => 0x2502 })
  expect(measure).not.toHaveBeenCalled()
  rows._applyMinimumContrast({}, ground, text, { getCode: () => 0x2502 })
  expect(measure.mock.lastCall![3].getCode()).toBeLessThan(0x2500)
})

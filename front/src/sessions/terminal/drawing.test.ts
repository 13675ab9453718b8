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

test("measures the contrast of text as it's drawn, and changes what a program chose only if it can hardly be read", () => {
  const [text, ground, red] = [{}, {}, {}]
  const measure = vi.fn()
  const rows = {
    _themeService: { colors: { foreground: text, background: ground } },
    _applyMinimumContrast: measure,
  }
  contrastText({ _core: { _renderService: { _renderer: { value: { _rowFactory: rows } } } } } as never)
  const line = { getCode: () => 0x2502, isDim: () => 0 }
  const measured = (on: object, colour: object, isInverse = 0, selection?: object) => {
    measure.mockClear()
    rows._applyMinimumContrast({}, on, colour, { ...line, isInverse: () => isInverse }, selection)
    return measure.mock.calls.map(([, , colour, cell]) => [colour, cell.isDim(), cell.getCode()])
  }
  expect(measured(ground, text)).toEqual([[text, 0, 0]])
  expect(measured(red, text, 0, {})).toEqual([[text, 0, 0]])
  expect(measured(red, text, 1)).toEqual([[ground, 1, 0]])
  measure.mockReturnValue(true)
  expect(measured(red, red, 1).map(([, isDim]) => isDim)).toEqual([1, 0])
})

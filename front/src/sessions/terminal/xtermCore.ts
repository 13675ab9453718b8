import type { IFunctionIdentifier, Terminal } from "@xterm/xterm"

/** Parts of the terminal library that aren't public. A test fails if they change. */
export interface Core {
  registerCsiHandler(id: IFunctionIdentifier, handler: (params: { params: Int32Array }) => Handled): void
  coreService: {
    onUserInput(listener: () => void): void
    isCursorInitialized: boolean
    isCursorHidden: boolean
  }
  /** Draws with the next frame. Undefined until the terminal is shown. */
  _renderService?: {
    _renderDebouncer: {
      _coreBrowserService: { window: Pick<Window, "requestAnimationFrame" | "cancelAnimationFrame"> }
      dispose(): void
      _innerRefresh(): void
    }
    _renderer: { value: { _rowFactory: RowFactory; _rowContainer: HTMLElement; _rowElements: HTMLElement[] } }
  }
  /** Undefined until the terminal is shown. */
  _themeService?: { _onChangeColors: { fire(colours: object): void } }
  _selectionService?: {
    refresh(byMouse?: boolean): void
    _model: {
      selectionStart?: [column: number, line: number]
      selectionEnd?: [column: number, line: number]
      readonly finalSelectionEnd?: [column: number, line: number]
      handleTrim(lines: number): boolean
    }
  }
  _viewport: { queueSync(): void; scrollToLine(line: number, atOnce: true): void }
  /** Moves the input field to the cursor, where input methods show their suggestions. */
  _syncTextArea(): void
  _inputHandler: {
    print(codes: Uint32Array, start: number, end: number): void
    nextLine(): void
  }
  _oscLinkService: {
    registerLink(link: Link): number
    addLineToLink(link: number, line: number): void
    getLinkData(link: number): Link | undefined
  }
}
export interface Link {
  uri: string
}
type Colour = object
type Row = [unknown, number, boolean, unknown, unknown, number, boolean, cellWidth: number, ...unknown[]]
interface RowFactory {
  createRow(...row: Row): HTMLElement[]
  _themeService: { colors: { foreground: Colour; background: Colour } }
  /** Returns whether it has set a color with more contrast. */
  _applyMinimumContrast(
    span: HTMLElement,
    background: Colour,
    text: Colour,
    cell: { isInverse(): number; getCode(): number },
    ...drawnOver: (Colour | undefined)[]
  ): boolean
}
/** `false` lets the library handle the sequence. With a promise, it waits first. */
export type Handled = false | Promise<false>
export const coreOf = (terminal: Terminal) => (terminal as unknown as { _core: Core })._core

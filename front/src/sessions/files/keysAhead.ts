import { holdKeys, repeatKeys } from "../../ui/heldKeys"

const modifiers = ["Control", "Shift", "Alt", "AltGraph", "Meta"]

/** Key presses for a list that wait as long as it isn't known what they are for. */
export class KeysAhead {
  private held: KeyboardEvent[] = []
  private list: HTMLElement | null = null
  private gives = false

  constructor(private readonly mustWait: () => boolean) {}

  get any() {
    return this.held.length > 0
  }

  /** Holds a key press back until it's known what it's for. Returns false if that is the list as it is. */
  hold(event: KeyboardEvent, list: HTMLElement): boolean {
    if (!this.mustWait()) return false
    this.list = list
    // Nobody can tell yet how long to hold a key down.
    if (!event.repeat && !modifiers.includes(event.key)) this.held.push(event)
    return true
  }

  drop() {
    this.held = []
  }

  /** Gives them to the list, unless they must still wait. They are discarded if the user has gone on elsewhere: one of
   *  them could take the keyboard from there. */
  async give() {
    if (!this.held.length || this.mustWait() || this.gives) return
    const side = this.list!.closest("[data-side]")
    if (side && !side.contains(document.activeElement)) return this.drop()
    this.gives = true
    const next = () => (this.mustWait() ? undefined : this.held.shift())
    await holdKeys(repeatKeys(next, this.list!)).finally(() => (this.gives = false))
    this.give() // one of them may have opened another folder, which is there by now
  }

  /** Gives them to what has the keyboard now. */
  passOn = () => repeatKeys(() => this.held.shift())
}

// Keyboards for other scripts than Latin.

/** Whether a key types a letter, or a digit, of another script. */
export const isForeign = (key: string) =>
  key > "~" && /^[\p{L}\p{M}\p{N}]$/u.test(key) && !/\p{Script=Latin}/u.test(key)

/** Gives keys of other scripts the code of the Latin letter or digit that they have on a US keyboard, while Ctrl or Alt is
 *  held. The web view reports none for them, and terminals and editors recognize shortcuts by it. */
export function completeKeyCodes() {
  const { get } = Object.getOwnPropertyDescriptor(KeyboardEvent.prototype, "keyCode")!
  Object.defineProperty(KeyboardEvent.prototype, "keyCode", {
    get(this: KeyboardEvent) {
      const isShortcut = (this.ctrlKey || this.altKey) && isForeign(this.key)
      const [, latin] = (isShortcut && /^(?:Key|Digit)(.)$/.exec(this.code)) || []
      return latin?.charCodeAt(0) ?? get!.call(this)
    },
  })
}

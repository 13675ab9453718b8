const address = new URLSearchParams(location.search)

/** Which window this page is in, and how it came to be there. */
export const thisWindow = {
  /** Null in the main window. */
  id: address.get("window"),
  isMain: !address.has("window"),
  /** It's kept ready for a tab that will be dragged out: it shows nothing and waits for "spare-adopted". */
  spare: address.has("spare"),
  /** It stays hidden until the back end shows it. */
  hidden: address.has("startHidden"),
  /** The previous page's process crashed, so typed text may be lost. */
  revived: address.has("revived"),
  /** The vault was locked, and must not open automatically. */
  locked: address.has("locked"),
}

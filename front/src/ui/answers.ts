/** What the user has entered in questions, panels and the like, by the names of the fields. */
export const answers = new WeakMap<object, Map<string, unknown>>()

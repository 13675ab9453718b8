/** Removes control characters except tabs and line breaks. Others could act as key presses, or end the bracketed paste
 *  that the program expects. */
export const pasteable = (text: string) => text.replace(/[\0-\x08\v\f\x0e-\x1f\x7f-\x9f]/g, "")

/** Returns the number of lines. A line break at the end doesn't begin another one. */
export const lineCount = (text: string) => text.replace(/(?<![\r\n])[\r\n]+$/, "").split(/\r\n|\r|\n/).length

/** What may be pasted: text, tabs and line ends. Any other control could press keys in its name, or end the brackets
 *  between which a program expects what is pasted. */
export const pasteable = (text: string) => text.replace(/[\0-\x08\v\f\x0e-\x1f\x7f-\x9f]/g, "")

/** How many lines are pasted. A line end at the end begins no other one. */
export const lineCount = (text: string) => text.replace(/[\r\n]+$/, "").split(/\r\n|\r|\n/).length

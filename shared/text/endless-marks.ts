const FEWEST = 500

/**
 * The browser moves these marks together, and measures an unbroken run of them anew for each of its lines. A model that
 * has lost its way writes thousands, and would hold the window for minutes.
 */
export const ENDLESS_MARKS = new RegExp(`[、。，．〈-】〔-〟（）［］｛｝]{${FEWEST}}`)

/** Asked of every text that comes to a page. Nearly all are too short to be searched. */
export const hasEndlessMarks = (text: string): boolean => text.length >= FEWEST && ENDLESS_MARKS.test(text)

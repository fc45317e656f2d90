/** Such a heading, and the few lines that are left behind it. 作者的话音刚落 is a sentence. */
const NOTE = /\n\s*[（(【[]?作者(?:有话(?:要)?说|的话)\s*(?:[：:）)】\]].*)?(?:\n.*){0,9}$/
/** A note above the story has no more than a heading before it. */
const LEAST_STORY = 200

/** A chapter's plain text without what its author says to the readers at the very end. */
export const withoutAuthorNote = (text: string): string =>
  text.slice(0, LEAST_STORY) + text.slice(LEAST_STORY).trimEnd().replace(NOTE, '')

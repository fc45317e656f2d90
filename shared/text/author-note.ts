const NOTE = /\n\s*[（(【[]?作者(?:有话(?:要)?说|的话)/
/** A note above the story has no more than a heading before it. */
const LEAST_STORY = 200

/** A chapter's plain text without what its author says to the readers below it. */
export function withoutAuthorNote(text: string): string {
  const place = text.slice(LEAST_STORY).search(NOTE)
  return place < 0 ? text : text.slice(0, LEAST_STORY + place).trimEnd()
}

/** The first piece that says something, without its end mark. */
export const firstClause = (text: string): string =>
  text
    .split(/[。！？\n]/)
    .map((clause) => clause.trim())
    .find(Boolean) ?? text

export const lastSentence = (text: string): string =>
  text
    .split(/(?<=[。！？])/)
    .map((sentence) => sentence.trim())
    .findLast(Boolean) ?? ''

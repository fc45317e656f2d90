const WORD = /\p{Script=Han}|[^\P{L}\p{Script=Han}]+/gu
const FEW_WORDS = 8
const LEAST_CHINESE = 0.3

/** Whether a text is written in another language than Chinese. Of a few words nobody can tell, unless `least` says so. */
export function isForeign(text: string, least = FEW_WORDS): boolean {
  const words = text.match(WORD) ?? []
  const chinese = words.filter((word) => /\p{Script=Han}/u.test(word)).length
  return words.length >= least && chinese < words.length * LEAST_CHINESE
}

/** As much of a text in words as fits. */
export const wholeWords = (text: string, most: number): string =>
  text.length > most ? text.slice(0, most).replace(/[\s,.;:]+\S*$/, '') : text

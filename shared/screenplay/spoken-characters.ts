import { isForeign } from '@shared/text/language'

// Bounded, or each parenthesis that is never closed would be followed to the end of the text.
export const PARENTHETICAL = /（[^）]{0,300}）|\([^)]{0,300}\)/g
const WORD = /[\p{Script=Latin}\p{N}]+(?:['’-][\p{Script=Latin}\p{N}]+)*/gu
/** A word takes as long as one and a half Chinese characters. */
export const WORD_LENGTH = 1.5

/** Of one word nobody can tell: OK is said in Chinese, too. */
export const isInWords = (text: string): boolean => /\p{Script=Latin}/u.test(text) && isForeign(text, 2)

/** The letters and digits that are said aloud; directions in parentheses are not. */
export function spokenCharacters(text: string): string[] {
  return text.replace(PARENTHETICAL, '').match(/[\p{L}\p{N}]/gu) ?? []
}

/** How much is said, in Chinese characters. */
export function countShortDramaDialogueCharacters(text: string): number {
  const said = text.replace(PARENTHETICAL, '')
  return isInWords(said) ? Math.round((said.match(WORD)?.length ?? 0) * WORD_LENGTH) : spokenCharacters(text).length
}

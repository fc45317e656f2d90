// Traditional and simplified characters. A model that is asked in one script often answers a text of the other in it.
import traditionalToSimplified from 'opencc-js/dict/TSCharacters'

/** Characters that differ by custom: the table keeps them apart. */
const FURTHER_PAIRS = '著 着|帳 账|帐 账|妳 你'

/** Only characters of one unit each, so that positions stay. */
const SIMPLIFIED = new Map(
  `${traditionalToSimplified}|${FURTHER_PAIRS}`.split('|').flatMap((pair) => {
    const [traditional = '', simplified = ''] = pair.split(' ')
    return traditional.length === 1 && simplified.length === 1 ? [[traditional, simplified] as const] : []
  }),
)
const TRADITIONAL = new RegExp(`[${[...SIMPLIFIED.keys()].join('')}]`, 'g')

/** The form in which texts of both scripts are compared and searched for words. It moves no position. */
export function toSimplified(text: string): string {
  return text.replace(TRADITIONAL, (character) => SIMPLIFIED.get(character) ?? character)
}

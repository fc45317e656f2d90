// Traditional and simplified characters. A model that is asked in one script often answers a text of the other in it.
import traditionalToSimplified from 'opencc-js/dict/TSCharacters'

/** Characters that differ by custom: the table keeps them apart. */
const FURTHER_PAIRS = '著 着|帳 账|帐 账|妳 你'

/** By character code. Only characters of one unit each, so that positions stay. */
const SIMPLIFIED = new Uint16Array(0x10000)
for (const pair of `${traditionalToSimplified}|${FURTHER_PAIRS}`.split('|')) {
  const [traditional = '', simplified = ''] = pair.split(' ')
  if (traditional.length === 1 && simplified.length === 1) {
    SIMPLIFIED[traditional.charCodeAt(0)] = simplified.charCodeAt(0)
  }
}

/** The form in which texts of both scripts are compared and searched for words. It moves no position. */
export function toSimplified(text: string): string {
  let simplified = ''
  let taken = 0
  // Whole books pass through here.
  for (let at = 0; at < text.length; at++) {
    const code = SIMPLIFIED[text.charCodeAt(at)]
    if (!code) continue
    simplified += text.slice(taken, at) + String.fromCharCode(code)
    taken = at + 1
  }
  return simplified + text.slice(taken)
}

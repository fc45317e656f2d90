// The words of a text. Chinese has no gaps between them.

// The segmenter slows down sharply on long input, so it is given one short run of Chinese at a time.
const RUNS = /(\p{Script=Han}{1,200})|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu
const CHINESE = /\p{Script=Han}/u
/** No word is longer. */
const LONGEST_WORD = 6

let segmenter: Intl.Segmenter | undefined

function chineseWords(run: string): string[] {
  segmenter ??= new Intl.Segmenter('zh', { granularity: 'word' })
  return Array.from(segmenter.segment(run), ({ segment }) => segment)
}

/** The distinct words and numbers of a text, in lower case. Single characters would match nearly anything. */
export function wordsOf(text: string): string[] {
  const words = new Set<string>()
  for (const [run, chinese] of text.toLowerCase().matchAll(RUNS)) {
    for (const word of chinese ? chineseWords(run) : [run]) if (word.length > 1) words.add(word)
  }
  return [...words]
}

/** Stand beside a name and in none. */
const PARTICLE = /[的了是在不着他她它我你也就都这那有和与把被对向从到说道]/

/** Three characters in a row that belong to no word: 裴玄霜 and 顾长歌 of a text whose people nobody has listed. */
export function unknownNamesIn(text: string): string[] {
  const names = new Set<string>()
  for (const [run, chinese] of text.matchAll(RUNS)) {
    const words = chinese ? chineseWords(run) : []
    for (let at = 0; at + 3 <= words.length; at++) {
      const name = words.slice(at, at + 3).join('')
      if (name.length === 3 && !PARTICLE.test(name)) names.add(name)
    }
  }
  return [...names]
}

/** 小雨 and 平安 are words, 沈舟 and 云深 are not. Takes one run of Chinese, such as a name. */
export const isWord = (name: string): boolean => chineseWords(name).length === 1

/** The word that the place is in. */
function wordAt(text: string, place: number): { start: number; end: number } {
  let start = place
  while (place - start < LONGEST_WORD && CHINESE.test(text.charAt(start - 1))) start--
  for (const word of chineseWords(text.slice(start, place + LONGEST_WORD))) {
    const end = start + word.length
    if (end > place) return { start, end }
    start = end
  }
  return { start: place, end: place }
}

/** Whether a word begins before the place and ends behind it, as 白云 does before 云深 in 白云深处. */
export const isInsideWord = (text: string, place: number): boolean => wordAt(text, place).start < place

/** Whether the character is a word by itself, as 七 is in 让七出场, and neither in 七月 nor in 第七排. */
export function isWordByItself(text: string, place: number): boolean {
  const { start, end } = wordAt(text, place)
  return start === place && end === place + 1
}

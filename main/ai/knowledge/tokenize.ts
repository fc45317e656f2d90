// The segmenter slows down sharply on long input, so it is given one short run of Chinese at a time.
const RUNS = /(\p{Script=Han}{1,200})|(?:(?!\p{Script=Han})[\p{L}\p{N}])+/gu

let segmenter: Intl.Segmenter | undefined

function chineseWords(run: string): string[] {
  segmenter ??= new Intl.Segmenter('zh', { granularity: 'word' })
  return Array.from(segmenter.segment(run), ({ segment }) => segment)
}

/** The distinct words and numbers of a text, in lower case. Single characters would match nearly anything. */
export function tokenizeKnowledgeText(text: string): string[] {
  const tokens = new Set<string>()
  for (const [run, chinese] of text.toLowerCase().matchAll(RUNS)) {
    for (const word of chinese ? chineseWords(run) : [run]) if (word.length > 1) tokens.add(word)
  }
  return [...tokens]
}

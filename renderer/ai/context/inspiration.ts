import type { InspirationEntry } from '@shared/workspace/types'

export interface ChapterView {
  title?: string
  summary?: string
  content?: string
}

type Card = Pick<InspirationEntry, 'type' | 'title' | 'content' | 'tags' | 'sortOrder' | 'updatedAt'>

const SEPARATORS = /[\s,.!?;:/\\|(){}[\]\-"'，。！？；：、（）【】《》]+/
const CONTEXT_TOKEN_LIMIT = 40

/** Chinese has no word gaps, so a long clause also counts by its beginning and its end. */
export function tokenizeSource(text: string): string[] {
  return text
    .split(SEPARATORS)
    .filter((piece) => piece.length >= 2)
    .flatMap((piece) => (piece.length <= 6 ? [piece] : [piece, piece.slice(0, 4), piece.slice(-4)]))
}

function chapterText({ title = '', summary = '', content = '' }: ChapterView): string {
  return `${title} ${summary} ${content}`
}

export function buildContextTokens(chapter: ChapterView): string[] {
  return [...new Set(tokenizeSource(chapterText(chapter)))].slice(0, CONTEXT_TOKEN_LIMIT)
}

export function computeInspirationScore(card: Card, chapter: ChapterView, contextTokens: readonly string[]): number {
  const cardText = [card.type, card.title, card.content, ...card.tags].join(' ').toLowerCase()
  const text = chapterText(chapter).toLowerCase()
  const tags = card.tags.map((tag) => tag.toLowerCase())

  let score = Math.max(0, 6 - card.sortOrder)
  for (const token of contextTokens.map((written) => written.toLowerCase())) {
    if (token.length < 2) continue
    if (cardText.includes(token)) score += token.length >= 4 ? 7 : 4
    else if (tags.some((tag) => token.includes(tag)) && text.includes(token)) score += 3
  }
  const title = card.title.trim().toLowerCase()
  return title && text.includes(title) ? score + 10 : score
}

/** The cards that fit the chapter best; the newest ones when none fits. */
export function pickRelevantInspirationEntries<Entry extends Card>(
  cards: readonly Entry[],
  chapter: ChapterView,
  limit = 4,
): Entry[] {
  const tokens = buildContextTokens(chapter)
  const ranked = cards
    .map((card) => ({
      card,
      score: computeInspirationScore(card, chapter, tokens),
      time: Date.parse(card.updatedAt) || 0,
    }))
    .sort((a, b) => b.score - a.score || b.time - a.time)
  const fitting = ranked.filter(({ score }) => score > 0)
  return (fitting.length > 0 ? fitting : ranked).slice(0, limit).map(({ card }) => card)
}

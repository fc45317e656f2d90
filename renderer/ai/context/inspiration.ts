import { createPeopleReader } from '@shared/episodes/people-in'
import type { EpisodeAssets } from '@shared/episodes/types'
import { normalizeSearchValue } from '@shared/text/search'
import { unknownNamesIn, wordsOf } from '@shared/text/words'
import type { InspirationEntry } from '@shared/workspace/types'

export interface ChapterView {
  title?: string
  summary?: string
  content?: string
}

type Card = Pick<InspirationEntry, 'type' | 'title' | 'content' | 'tags' | 'updatedAt'>

const POINTS = { title: 10, name: 7, word: 4 }
/** A chapter's text shares words with any card: what the chapter is to tell counts for more. */
const CONTENT_WEIGHT = 0.3
/** Of such characters alone are the words of every text: 没有, 自己, 起来. */
const EVERYDAY =
  /^[一两几多少些不没有无自己他她它我你们谁什么这那哪个只各每已经知道时候起来出去回过上下里外前后中间就是还也都很又再才要会能可以但因为所如果然而于把被给让从对向在着了的地得怎样现突始终觉开说话看见听]+$/

/** What a card shares with the chapter counts, and the more, the fewer cards have it. */
function createCardScore(cards: readonly Card[], chapter: ChapterView, cast: EpisodeAssets['characters']) {
  const planned = normalizeSearchValue([chapter.title, chapter.summary].join(' '))
  const text = normalizeSearchValue([planned, chapter.content].join(' '))
  const weightOf = (word: string) => (planned.includes(word) ? 1 : CONTENT_WEIGHT)
  const texts = new Map(
    cards.map((card) => [card, normalizeSearchValue([card.type, card.title, card.content, ...card.tags].join(' '))]),
  )
  const shared = [
    ...unknownNamesIn(text).map((word) => ({ word, points: POINTS.name })),
    ...wordsOf(text).flatMap((word) => (EVERYDAY.test(word) ? [] : { word, points: POINTS.word })),
  ].flatMap(({ word, points }) => {
    const holders = [...texts.values()].filter((one) => one.includes(word)).length
    return holders > 0 ? [{ word, points: (points * weightOf(word)) / holders }] : []
  })
  const peopleIn = createPeopleReader(cast)
  const people = new Map([
    ...peopleIn(text).map((id) => [id, POINTS.name * CONTENT_WEIGHT] as const),
    ...peopleIn(planned).map((id) => [id, POINTS.name] as const),
  ])
  return (card: Card): number => {
    const cardText = texts.get(card) ?? ''
    const title = normalizeSearchValue(card.title)
    const named = [...new Set(peopleIn(cardText))].map((id) => people.get(id) ?? 0)
    const words = shared.filter(({ word }) => cardText.includes(word))
    return (
      words.reduce((sum, { points }) => sum + points, 0) +
      named.reduce((sum, points) => sum + points, 0) +
      (title && text.includes(title) ? POINTS.title * weightOf(title) : 0)
    )
  }
}

/** The cards that fit the chapter best; the newest ones when none fits. */
export function pickRelevantInspirationEntries<Entry extends Card>(
  cards: readonly Entry[],
  chapter: ChapterView,
  limit = 4,
  cast: EpisodeAssets['characters'] = [],
): Entry[] {
  const scoreOf = createCardScore(cards, chapter, cast)
  const ranked = cards
    .map((card) => ({ card, score: scoreOf(card), time: Date.parse(card.updatedAt) || 0 }))
    .sort((a, b) => b.score - a.score || b.time - a.time)
  const fitting = ranked.filter(({ score }) => score > 0)
  return (fitting.length > 0 ? fitting : ranked).slice(0, limit).map(({ card }) => card)
}

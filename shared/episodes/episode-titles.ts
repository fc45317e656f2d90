import { ownNameOf } from '@shared/chapters/reimport'
import { followedTitles } from '@shared/outline/moved-numbers'
import { extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { normalizeSearchValue } from '@shared/text/search'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'
import { groupBy, isRecord, uniqueTrimmedList } from '@shared/values'

/**
 * Equal for two titles of one episode: its number when the title has one, else the bare title. Empty for no title.
 * 章, 节, 集 and 回 count alike: assets extracted from a novel's chapters serve the episodes of the same number.
 */
export function episodeTitleKey(title: string): number | string {
  const text = normalizeSearchValue(title)
  return extractShortDramaEpisodeNumber(text) ?? extractNumberedUnit(text, '回') ?? text.replaceAll(' ', '')
}

export function titleMatchesEpisode(episodeTitle: string, candidate: string): boolean {
  const key = episodeTitleKey(episodeTitle)
  return key !== '' && key === episodeTitleKey(candidate)
}

const nameKeyOf = (title: string) => ownNameOf({ title })

/**
 * Reads titles that were recorded earlier. One whose name a present episode bears means that episode, whatever its number
 * is by now, and no other of the same number. Any other means its number.
 */
export function recordedTitleReader(episodeTitles: readonly string[] = []): (title: string) => number | string {
  const named = groupBy(episodeTitles, nameKeyOf)
  return (title) => {
    const name = nameKeyOf(title)
    const namesakes = (name && named.get(name)) || []
    const numberedAlike = namesakes.filter((other) => titleMatchesEpisode(other, title))
    const [meant, ...others] = numberedAlike.length > 0 ? numberedAlike : namesakes
    return meant && others.length === 0 ? presentTitleKey(meant) : episodeTitleKey(title)
  }
}

/** No recorded title gives it unless it means this very episode. */
export const presentTitleKey = (title: string): string => `=${title}`

const unitOf = (title: string) => readUnitTitle(title)?.unit

/**
 * Answers today's titles for recorded ones, in the book's order. What fits no present episode stays, such as a chapter of
 * the novel from which a drama was made.
 */
export function createCurrentTitles(chapters: readonly { title: string }[]): (titles: readonly string[]) => string[] {
  const today = uniqueTrimmedList(chapters.map(({ title }) => title))
  const places = new Map(today.map((title, place) => [title, place]))
  const byPresentKey = new Map(today.map((title) => [presentTitleKey(title), title]))
  const byNumber = groupBy(today, episodeTitleKey)
  const keyOf = recordedTitleReader(today)
  function currentOf(title: string): string {
    if (places.has(title)) return title
    const key = keyOf(title)
    const named = byPresentKey.get(String(key))
    if (named) return named
    const [renamed, ...others] = byNumber.get(key) ?? []
    return renamed && others.length === 0 && unitOf(renamed) === unitOf(title) ? renamed : title
  }
  const placeOf = (title: string) => places.get(title) ?? today.length
  return (titles) => uniqueTrimmedList(uniqueTrimmedList(titles).map(currentOf)).sort((a, b) => placeOf(a) - placeOf(b))
}

const TITLES = ['firstSeenTitle', 'chapterTitle', 'chapterTitles']

function withTitles<Value>(value: Value, presentOf: (title: string) => string, isTitle = false): Value {
  if (typeof value === 'string') return (isTitle ? presentOf(value) : value) as Value
  if (Array.isArray(value)) {
    const next = value.map((entry) => withTitles(entry, presentOf, isTitle))
    return next.some((entry, at) => entry !== value[at]) ? (next as Value) : value
  }
  if (!isRecord(value)) return value
  const changed = Object.entries(value).flatMap(([key, member]) => {
    const next = withTitles(member, presentOf, TITLES.includes(key))
    return next === member ? [] : [[key, next] as const]
  })
  return changed.length > 0 ? { ...value, ...Object.fromEntries(changed) } : value
}

/**
 * The cards with the numbers that episodes have by now. Where no name tells them apart, as 导入正文 does not, what was read in
 * one would be said of its neighbour.
 */
export function followingNumbers(before: readonly { id: string; title: string }[], now: ReadonlyMap<string, string>) {
  const bearers = groupBy(before, ({ title }) => nameKeyOf(title))
  const hasNameAlone = (title: string) => nameKeyOf(title) !== '' && bearers.get(nameKeyOf(title))?.length === 1
  const moved = new Map([...followedTitles(before, now)].filter(([title]) => !hasNameAlone(title)))
  let recorded: ReturnType<typeof createCurrentTitles> | undefined
  /** Each card of a long book names hundreds of chapters. */
  const read = new Map<string, string>()
  function presentOf(title: string): string {
    recorded ??= createCurrentTitles(before)
    const present = read.get(title) ?? moved.get(recorded([title])[0] ?? title) ?? title
    read.set(title, present)
    return present
  }
  return <Cards extends readonly unknown[]>(cards: Cards): Cards =>
    moved.size > 0 ? withTitles(cards, presentOf) : cards
}

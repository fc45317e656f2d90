// A gap fill extracts one named asset, and reads only the chapters in which it is found.
import { z } from 'zod'
import { searchForm } from '../text/search'
import type { LongTextSourceChapter } from './source-chapter'

export const MAX_SOURCE_CHAPTERS = 10_000
export const MAX_SOURCE_CHARACTERS = 30_000_000
export const MAX_TARGET_NAME_LENGTH = 120
const LISTED_CHAPTERS = 100

/**
 * Trimming comes first, so a name of blanks fails as empty and outer blanks don't count towards
 * the 120.
 */
const term = (error: string) => z.string(error).trim().min(1, error).max(MAX_TARGET_NAME_LENGTH, error)

const requestSchema = z.object(
  {
    name: term('资产名称须为 1 至 120 个字'),
    aliases: z.array(term('每个别名须为 1 至 120 个字'), '别名无效').max(20, '别名不能超过 20 个').default([]),
    excerpt: z.string('原文线索无效').trim().max(2000, '原文线索不能超过 2000 个字').default(''),
    chapterIds: z.array(z.string().min(1, '限定章节无效')).max(MAX_SOURCE_CHAPTERS, '限定章节过多').default([]),
    scanAll: z.boolean().default(false),
  },
  '补漏请求无效',
)

export type TargetedAssetInput = z.input<typeof requestSchema>
export type TargetedAssetRequest = z.output<typeof requestSchema>

export interface TargetedAssetLocation {
  chapterIds: string[]
  hitCount: number
  matchedChapterCount: number
  selectedCharacters: number
  totalCharacters: number
  totalChapterCount: number
  /** The first hundred of `chapterIds`. */
  chapters: { id: string; title: string; number: number; hits: number; snippet: string }[]
  hasMore: boolean
}

export function parseTargetedAssetRequest(raw: unknown): TargetedAssetRequest {
  const parsed = requestSchema.safeParse(raw)
  // Only the first issue is reported, as the message of a plain error.
  if (!parsed.success) throw new Error(parsed.error.issues[0]?.message)
  return parsed.data
}

/**
 * Returns the total text length, which the caller reports as `totalCharacters`. An empty book, a
 * repeated id or a wanted id that the book lacks throws.
 */
function checkChapters(chapters: readonly LongTextSourceChapter[], wanted: readonly string[]): number {
  if (!Array.isArray(chapters) || !chapters.length || chapters.length > MAX_SOURCE_CHAPTERS) {
    throw new Error('章节数量无效')
  }
  const ids = new Set<string>()
  let length = 0
  for (const chapter of chapters) {
    const isValid = chapter?.id && typeof chapter.text === 'string' && typeof chapter.title === 'string'
    if (!isValid || ids.has(chapter.id)) throw new Error('正文来源无效')
    ids.add(chapter.id)
    length += chapter.text.length
  }
  if (length > MAX_SOURCE_CHARACTERS) throw new Error('来源正文超出上限')
  if (wanted.some((id) => !ids.has(id))) throw new Error('限定章节不属于当前正文')
  return length
}

/** The name may come from a card or a storyboard in the other script. */
function findHits(written: string, terms: readonly string[]): number[] {
  const text = searchForm(written)
  // A set, because two terms may begin at the same place, and that counts as one hit.
  const offsets = new Set<number>()
  for (const term of terms) {
    // Goes on behind the match, so 甲甲 is found once in 甲甲甲. An empty term would never move on and
    // loop forever.
    for (let at = text.indexOf(term); at >= 0; at = text.indexOf(term, at + term.length)) offsets.add(at)
  }
  // Offsets were gathered term by term; sorting puts the earliest in the text first, where the
  // snippet looks for it.
  return [...offsets].sort((a, b) => a - b)
}

export function locateTargetedAssetSource(
  chapters: readonly LongTextSourceChapter[],
  raw: unknown,
): TargetedAssetLocation {
  const request = parseTargetedAssetRequest(raw)
  const totalCharacters = checkChapters(chapters, request.chapterIds)
  // Drops the excerpt when it is left at its default of an empty text, which `findHits` must not
  // receive.
  const terms = [request.name, ...request.aliases, request.excerpt].filter(Boolean).map(searchForm)
  const wanted = new Set(request.chapterIds)
  // Walks the book and not the request, so ids asked for as c3, c2 come back as c2, c3. `number`
  // is the position in the whole book.
  const kept = chapters.flatMap((chapter, index) => {
    if (wanted.size && !wanted.has(chapter.id)) return []
    const hits = findHits(chapter.text, terms)
    // Chapters asked for by id stay even without a hit, as does every chapter under `scanAll`;
    // otherwise a hit is needed.
    return hits.length || wanted.size || request.scanAll ? [{ chapter, number: index + 1, hits }] : []
  })
  return {
    chapterIds: kept.map(({ chapter }) => chapter.id),
    hitCount: kept.reduce((sum, { hits }) => sum + hits.length, 0),
    matchedChapterCount: kept.filter(({ hits }) => hits.length).length,
    selectedCharacters: kept.reduce((sum, { chapter }) => sum + chapter.text.length, 0),
    totalCharacters,
    totalChapterCount: chapters.length,
    chapters: kept.slice(0, LISTED_CHAPTERS).map(({ chapter: { id, title, text }, number, hits }) => {
      // Without a hit the snippet is the first 130 characters. A first hit at 60 gives 10 up to
      // 190.
      const [first = 0] = hits
      return { id, title, number, hits: hits.length, snippet: text.slice(Math.max(0, first - 50), first + 130) }
    }),
    hasMore: kept.length > LISTED_CHAPTERS,
  }
}

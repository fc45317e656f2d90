// A novel is longer than a request to a model: here it is cut into pieces that name their chapters.
// `text` is always the text that `chapters` were indexed on.
import { notesWithin } from '../ai/context-budget'
import { pickFields } from '../values'
import type { AdaptationChapter } from './chapter-index'

/** What one pass over the source carries. A text within it is read in one request. */
export const ADAPTATION_SOURCE_PASS_CHAR_CAP = 60_000
/** What one request for plot cards carries. */
export const ADAPTATION_CARD_SOURCE_CHAR_CAP = 60_000

const CHUNK_LENGTH = 6000
const HEAD_SHARE = 0.45
const TAIL_SHARE = 0.35
const LABEL = /【([^【｜\r\n]+)｜第/g

export interface AdaptationSourceChunk {
  id: string
  /** Among all chunks of the text, from 0. */
  order: number
  chapterStart: number
  chapterEnd: number
  text: string
}

type AdaptationManifestEntry = Pick<AdaptationChapter, 'id' | 'number' | 'title'>

export const compactChapterManifest = (chapters: readonly AdaptationChapter[]): AdaptationManifestEntry[] =>
  pickFields(chapters, 'id', 'number', 'title')

/** The chapters that the labels of a packet name; all of them when it has none. */
export function chapterManifestForPacket(
  packet: string,
  chapters: readonly AdaptationChapter[],
): AdaptationManifestEntry[] {
  const labels = [...packet.matchAll(LABEL)].map(([, id = '']) => id)
  if (labels.length === 0) return compactChapterManifest(chapters)
  // The label of a chunk is the id of its chapter with a number behind it.
  const named = new Set(labels.flatMap((id) => [id, id.replace(/-\d+$/, '')]))
  return compactChapterManifest(chapters.filter(({ id }) => named.has(id)))
}

/** The text, or samples of a long one with the list of its chapters. */
export function buildSourcePacket(
  text: string,
  chapters: readonly AdaptationChapter[],
  cap = ADAPTATION_SOURCE_PASS_CHAR_CAP,
): string {
  if (text.length <= cap) return text
  const head = Math.floor(cap * HEAD_SHARE)
  const tail = Math.floor(cap * TAIL_SHARE)
  const middle = cap - head - tail
  const middleStart = Math.max(head, Math.floor(text.length / 2) - Math.floor(middle / 2))
  return [
    text.slice(0, head),
    `【系统说明】原文约 ${text.length} 字。本次只提供章节清单和开头、中段、结尾的代表片段，全文保存在本地；没有提供的部分，不得当作逐章读过来下结论。`,
    `【中段代表片段】\n${text.slice(middleStart, middleStart + middle)}`,
    `【结尾代表片段】\n${text.slice(text.length - tail)}`,
    ['【章节清单】', ...chapters.map(({ id, number, title }) => `${id}|第${number}章|${title}`)].join('\n'),
  ].join('\n\n')
}

function cutChapter(text: string, { startOffset, endOffset }: AdaptationChapter, length: number): string[] {
  const body = text.slice(startOffset, endOffset).trim()
  return Array.from({ length: Math.ceil(body.length / length) }, (_, at) => body.slice(at * length, (at + 1) * length))
}

export function buildSourceChunks(text: string, chapters: readonly AdaptationChapter[]): AdaptationSourceChunk[] {
  return chapters
    .flatMap((chapter) =>
      cutChapter(text, chapter, CHUNK_LENGTH).map((piece, at) => ({
        id: `${chapter.id}-${at + 1}`,
        chapterStart: chapter.number,
        chapterEnd: chapter.number,
        text: piece,
      })),
    )
    .map((chunk, order) => ({ ...chunk, order }))
}

/** Neighbours together, up to the cap. What is longer than that stands alone. */
function packed<T>(pieces: readonly T[], lengthOf: (piece: T) => number, cap: number): T[][] {
  const groups: T[][] = []
  let room = 0
  for (const piece of pieces) {
    const length = lengthOf(piece)
    const group = groups.at(-1)
    if (group && length <= room) group.push(piece)
    else {
      groups.push([piece])
      room = cap
    }
    room -= length
  }
  return groups
}

/** The whole book, for a scan in one or more passes. */
export function buildChunkPassPackets(text: string, chapters: readonly AdaptationChapter[]): string[] {
  if (text.length <= ADAPTATION_SOURCE_PASS_CHAR_CAP) return [buildSourcePacket(text, chapters)]
  const chunks = buildSourceChunks(text, chapters)
  const groups = packed(chunks, (chunk) => chunk.text.length, ADAPTATION_SOURCE_PASS_CHAR_CAP)
  return groups.map((group, at) =>
    [
      '【改编拆书分块扫描】',
      `这是第 ${at + 1}/${groups.length} 个真实原文分块任务，覆盖原书第 ${group[0]?.chapterStart}～${group.at(-1)?.chapterEnd} 章。`,
      '规则：只输出当前范围内有原文证据的候选；不得把本分块当作全书来总结，不得生成逐集大纲。',
      ...group.flatMap((chunk) => ['', `【${chunk.id}｜第${chunk.chapterStart}章】`, chunk.text]),
    ].join('\n'),
  )
}

/** The same chapters for one request. Where they are too long for it, each is told by its beginning and its end. */
export function buildChapterRangeText(
  text: string,
  chapters: readonly AdaptationChapter[],
  first: number,
  last: number,
): string {
  const told = chapters
    .filter(({ number }) => number >= first && number <= last)
    .map(({ id, number, startOffset, endOffset }) => ({
      label: `【${id}｜第${number}章】`,
      content: text.slice(startOffset, endOffset).trim(),
    }))
  return notesWithin(told, ADAPTATION_CARD_SOURCE_CHAR_CAP)
    .map(({ label, content }) => `${label}\n${content}`)
    .join('\n\n')
}

/** The chapters of these numbers, both included. */
export function buildChapterRangePackets(
  text: string,
  chapters: readonly AdaptationChapter[],
  first: number,
  last: number,
  cap = ADAPTATION_CARD_SOURCE_CHAR_CAP,
): string[] {
  const sections = chapters
    .filter(({ number }) => number >= first && number <= last)
    .flatMap((chapter) =>
      cutChapter(text, chapter, cap).map((part, at, parts) => {
        const mark = parts.length > 1 ? `｜片段${at + 1}` : ''
        return `【${chapter.id}｜第${chapter.number}章${mark}】\n${part}`
      }),
    )
  return packed(sections, (section) => section.length, cap).map((group) => group.join('\n\n'))
}

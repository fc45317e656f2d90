// The chunks of a new job, and the units that read them.
import type { LongTextModelSnapshot } from '@shared/long-text-decomposition/model-snapshot'
import { buildSimpleAssetReadingPrompt } from '@shared/long-text-decomposition/reading/simple'
import type {
  LongTextChunk,
  LongTextChunking,
  LongTextConfiguration,
  LongTextUnitSpec,
} from '@shared/long-text-decomposition/records'
import type { LongTextSourceChapter } from '@shared/long-text-decomposition/source-chapter'
import { isTansyWorkflow, SIMPLE_ASSET_PROMPT_VERSION } from '@shared/long-text-decomposition/vocabulary'
import { PIECES, piecesOf } from '@shared/text/pieces'
import { shortHash } from '../hash'
import { planTansyReading } from '../tansy-planning'
import type { LongTextJobDefinition } from './api'
import { chaptersOfChunks, chunkOfSpan } from './source'

const BATCH_PROMPT_VERSIONS = ['asset-reading-1', 'asset-reading-2', SIMPLE_ASSET_PROMPT_VERSION]
const MAX_BATCH_CHUNKS = 3
const MAX_BATCH_CHARACTERS = 6500

interface ReadingPlan {
  /** Of every chapter, whether it is read or not. */
  chunks: LongTextChunk[]
  units: LongTextUnitSpec[]
}

type IsRead = (chunk: LongTextChunk) => boolean

export function checkedChunking(chunking: LongTextJobDefinition['chunking']): LongTextChunking {
  const { maxCharacters: max = PIECES.maxCharacters } = chunking ?? {}
  const overlap = chunking?.overlapCharacters ?? Math.min(PIECES.overlapCharacters, Math.floor(max / 10))
  const isValid = [max, overlap].every(Number.isInteger) && max >= 16 && max <= 64_000 && overlap >= 0
  if (!isValid || overlap >= max / 2) throw new Error('分片预算无效')
  return { maxCharacters: max, overlapCharacters: overlap }
}

export function readsInBatches(model: LongTextModelSnapshot, configuration: LongTextConfiguration): boolean {
  return !isTansyWorkflow(configuration) && BATCH_PROMPT_VERSIONS.includes(model.promptVersion)
}

/** A unit's title holds one or two of these, and has a limit of its own. */
export const chapterName = (chunk: LongTextChunk, max = 1000) => (chunk.chapterTitle || chunk.chapterId).slice(0, max)

function chunkUnit(chunk: LongTextChunk): LongTextUnitSpec {
  const title = `${chapterName(chunk)} · ${chunk.start + 1}–${chunk.end}`
  return { id: `reading:${chunk.id}`, kind: 'reading', title, chunkIds: [chunk.id] }
}

function batchUnits(chunks: readonly LongTextChunk[]): LongTextUnitSpec[] {
  const batches: { first: LongTextChunk; last: LongTextChunk; members: LongTextChunk[]; length: number }[] = []
  for (const chunk of chunks) {
    const open = batches.at(-1)
    const { length } = chunk.text
    if (open && open.members.length < MAX_BATCH_CHUNKS && open.length + length <= MAX_BATCH_CHARACTERS) {
      open.members.push(chunk)
      open.last = chunk
      open.length += length
    } else batches.push({ first: chunk, last: chunk, members: [chunk], length })
  }
  return batches.map(({ first, last, members }, index) => {
    const ends = first.chapterId === last.chapterId ? [first] : [first, last]
    const range = ends.map(({ chapterOrder }) => chapterOrder + 1).join('–')
    const titles = ends.map((chunk) => chapterName(chunk, 240)).join(' ～ ')
    const chunkIds = members.map(({ id }) => id)
    return {
      id: `reading:batch_${shortHash(chunkIds)}`,
      kind: 'reading',
      title: `共读批次 ${index + 1} · 第${range}章（${members.length}片） · ${titles}`,
      priority: index,
      chunkIds,
      input: { sourceChapters: chaptersOfChunks(members) },
    }
  })
}

/** Each block is followed by its checkpoints: one unit per chapter, saved while the block still runs. */
function planBlocks(blocks: ReturnType<typeof planTansyReading>, isRead: IsRead): ReadingPlan {
  const plan: ReadingPlan = { chunks: [], units: [] }
  for (const [index, block] of blocks.entries()) {
    const chunks = block.spans.map((span, place) => chunkOfSpan(span, plan.chunks.length + place))
    plan.chunks.push(...chunks)
    const read = chunks.filter(isRead)
    const [first, last] = [read[0], read.at(-1)]
    if (!first || !last) continue
    const id = `reading:${block.id}`
    const checkpoints = read.map((chunk) => ({
      ...chunkUnit(chunk),
      input: { managedBy: id, sourceChapters: chaptersOfChunks([chunk]) },
    }))
    const unit: LongTextUnitSpec = {
      id,
      kind: 'reading',
      title: `通读块 ${index + 1} · ${chapterName(first)} ～ ${chapterName(last)}`,
      priority: plan.units.length,
      chunkIds: read.map((chunk) => chunk.id),
      input: {
        tansyBlock: true,
        checkpoints: checkpoints.map(({ id }) => id),
        chaptersPerSubmission: block.submissions,
      },
    }
    plan.units.push(unit, ...checkpoints)
  }
  return plan
}

export function planReading(
  chapters: readonly LongTextSourceChapter[],
  model: LongTextModelSnapshot,
  configuration: LongTextConfiguration,
  isRead: IsRead = () => true,
): ReadingPlan {
  if (isTansyWorkflow(configuration)) {
    const promptCharacters = buildSimpleAssetReadingPrompt([], configuration).system.length
    return planBlocks(planTansyReading(chapters, model, promptCharacters), isRead)
  }
  const chunking = checkedChunking(configuration.chunking)
  const spans = chapters.flatMap((chapter, chapterOrder) =>
    piecesOf(chapter.text, chunking).map((piece) => ({ chapter, chapterOrder, ...piece })),
  )
  const chunks = spans.map(chunkOfSpan)
  const read = chunks.filter(isRead)
  if (readsInBatches(model, configuration)) return { chunks, units: batchUnits(read) }
  return { chunks, units: read.map((chunk) => ({ ...chunkUnit(chunk), priority: chunk.order })) }
}

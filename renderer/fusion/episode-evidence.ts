// What the book says to an episode. Books are read once, and the same chapters are looked up once.
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { accountResets } from '@renderer/store/account-resets'
import {
  type AdaptationChapter,
  buildAdaptationChapterIndex,
  hashAdaptationSource,
  numberChaptersForRun,
  withLineFeeds,
} from '@shared/adaptation/chapter-index'
import type { AdaptationSourceEvidence } from '@shared/adaptation/source-evidence'
import type { BoardChange } from '@shared/fusion/board'
import { sourceRangesOfEpisode } from '@shared/fusion/episode-chapters'
import {
  episodeEvidenceOf,
  type FusionEpisodeEvidence,
  rangeKey,
  readEpisodeEvidence,
  withSourceHash,
} from '@shared/fusion/source-material'
import type { FusionWorkspaceState } from '@shared/fusion/types'

const MAX_CACHED = 80

interface AdaptedBook {
  workId: string
  title: string
  chapters: readonly AdaptationChapter[]
}

interface BookText {
  text: string
  hash: string
}

const adaptedBooks = new Map<string, AdaptedBook>()
const bookTexts = new Map<string, BookText>()
const foundEvidence = new Map<string, AdaptationSourceEvidence[]>()
accountResets.add(() => {
  for (const cache of [adaptedBooks, bookTexts, foundEvidence]) cache.clear()
})

async function adaptedBookOf(runId = ''): Promise<AdaptedBook | undefined> {
  if (!runId || adaptedBooks.has(runId)) return adaptedBooks.get(runId)
  const answer = await platformApi.getAdaptationRun({ runId })
  if (!answer.success || !answer.result) return undefined
  const { referenceWorkId: workId, sourceTitle: title, sourceChapters: chapters } = answer.result
  const book = { workId, title, chapters }
  adaptedBooks.set(runId, book)
  return book
}

async function bookTextOf(workId: string): Promise<BookText | undefined> {
  const held = bookTexts.get(workId)
  if (held) return held
  const answer = await platformApi.readReferenceNovelText(workId)
  const content = answer.success ? answer.content.trim() : ''
  if (!content) return undefined
  // The hash is that of the file's text, but chapters are counted on single line feeds.
  const book = { text: withLineFeeds(content), hash: hashAdaptationSource(content) }
  bookTexts.set(workId, book)
  return book
}

/** The text of a book that was deleted and imported anew, under another id. Only the very same text will do. */
async function reimportedTextOf(title: string, hash: string): Promise<BookText | undefined> {
  for (const work of useAppStore().referenceWorks.filter((each) => each.title === title)) {
    const book = await bookTextOf(work.id)
    if (book?.hash === hash) return book
  }
  return undefined
}

function remember(key: string, evidence: AdaptationSourceEvidence[]): void {
  const [oldest] = foundEvidence.keys()
  if (foundEvidence.size > MAX_CACHED && oldest !== undefined) foundEvidence.delete(oldest)
  foundEvidence.set(key, evidence)
}

/**
 * Without chapters or a text to read, the evidence is empty. When the book has changed, `note` gets the change that
 * puts the episode's group out of date; it is no step of the author's.
 */
export async function getEpisodeEvidence(
  board: FusionWorkspaceState,
  episodeNumber: number,
  note: (change: BoardChange) => void,
): Promise<FusionEpisodeEvidence> {
  const ranges = sourceRangesOfEpisode(board, episodeNumber)
  const run = await adaptedBookOf(board.adaptationRunId)
  const workId = run?.workId || board.selectedReferenceWorkIds[0]
  if (!workId || ranges.length === 0) return episodeEvidenceOf(board, ranges)
  const { adaptationSourceContentHash: knownHash } = board
  const book = (await bookTextOf(workId)) ?? (run && knownHash && (await reimportedTextOf(run.title, knownHash)))
  if (!book) return episodeEvidenceOf(board, ranges)

  const key = [book.hash, episodeNumber, ranges.map(rangeKey).join(',')].join(':')
  let evidence = foundEvidence.get(key)
  if (!evidence) {
    // A run stays on the machine that made it; its cards name the chapters by its numbers.
    const chapters = run?.chapters.length ? run.chapters : numberChaptersForRun(buildAdaptationChapterIndex(book.text))
    evidence = readEpisodeEvidence(book.text, chapters, ranges)
    remember(key, evidence)
  }
  if (knownHash !== book.hash) {
    note((present) => withSourceHash(present, episodeNumber, book.hash))
  }
  return episodeEvidenceOf(board, ranges, evidence, book.hash)
}

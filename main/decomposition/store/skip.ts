// Some service refuses a chapter of nearly every long novel. That must not hold up the work on all that is read.
import { estimateChapterTokens } from '@shared/decomposition/chunks'
import { planReadingUnits } from '@shared/decomposition/phases'
import type { DecompositionChunk, DecompositionJob } from '@shared/decomposition/types'
import { readingCheckpointId, unreadChapterIds } from '@shared/decomposition/units'
import type { DecompositionStore } from './job-store'

/** A block of its own for each chapter, so that only those stay out that are refused by themselves. */
function readApart(
  store: DecompositionStore,
  job: DecompositionJob,
  block: DecompositionChunk,
  unread: string[],
): void {
  const chapters = store.chapters(job.id, unread)
  const alone = chapters.map(({ id, order, text }, at) => ({
    ...block,
    id: `${block.id}:${at + 1}`,
    ...{ startOrder: order, endOrder: order, chapterIds: [id], estimatedTokens: estimateChapterTokens(text) },
  }))
  const kept = { ...block, chapterIds: block.chapterIds.filter((id) => !unread.includes(id)) }
  const chunks = job.chunks.flatMap((chunk) => (chunk.id === block.id ? [kept, ...alone] : chunk))
  store.updateJob(job.id, { chunks: chunks.filter(({ chapterIds }) => chapterIds.length > 0) })

  for (const id of [block.id, ...unread.map((chapterId) => readingCheckpointId(block, chapterId))]) {
    store.removeUnit(job.id, id)
  }
  const titles = new Map(alone.map(({ id }, at) => [id, `单章重读 · ${chapters[at]?.title}`]))
  const planned = planReadingUnits({ ...job, chunks: alone }, chapters)
  store.addUnits(
    job.id,
    planned.map((unit) => ({ ...unit, title: titles.get(unit.id) ?? unit.title })),
  )
}

function skipChapter(store: DecompositionStore, job: DecompositionJob, block: DecompositionChunk, chapterId: string) {
  const settled = { attemptId: undefined, lastError: undefined }
  for (const id of [block.id, readingCheckpointId(block, chapterId)]) {
    store.writeUnit(job.id, store.unit(job.id, id), { ...settled, status: 'skipped' })
  }
  const [chapter] = store.chapters(job.id, [chapterId])
  const message = `“${chapter?.title}”没有读完就跳过了，可以之后用“新增或改动”再提取。`
  store.addWarnings(job.id, [{ code: 'reading.skipped', message, unitId: block.id }])
}

/** Ends a failed reading block. Several chapters that it lacks are read one by one, a single one is left out. */
export function skipReading(store: DecompositionStore, jobId: string, unitId: string): void {
  const job = store.get(jobId)
  const block = job.chunks.find(({ id }) => id === unitId)
  const unread = unreadChapterIds(job, unitId)
  if (!block || !unread.length || job.units[unitId]?.status !== 'failed')
    throw new Error('这一部分现在不能跳过，请重新打开任务后再看')
  if (unread.length > 1) readApart(store, job, block, unread)
  else for (const chapterId of unread) skipChapter(store, job, block, chapterId)
  if (job.status === 'failed') store.updateJob(jobId, { status: 'idle', lastError: undefined })
  store.emit(jobId, unread.length > 1 ? 'unit.read_apart' : 'unit.skipped', { unitId })
}

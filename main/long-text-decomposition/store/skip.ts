// Some service refuses a chapter of nearly every long novel. That must not cost the thousands that are read and paid.
import { json } from '@shared/long-text-decomposition/encoding'
import type { ReadingScope } from '@shared/long-text-decomposition/reading/card'
import { materializeSimpleAssetReading } from '@shared/long-text-decomposition/reading/simple'
import { materializeReadingCard } from '@shared/long-text-decomposition/reading/validate'
import { isTansyWorkflow } from '@shared/long-text-decomposition/vocabulary'
import { newId } from './checks'
import type { Store } from './context'
import { sourceOf } from './records'
import { saveWithoutRequest } from './results'
import { childrenOf, SELECT_UNITS, SKIPPED, specOf } from './rows'
import type { JobRow, UnitRow } from './schema'
import { findChunk } from './source'
import { insertUnits, rewriteUnit } from './units'

function end(store: Store, job: JobRow, unit: UnitRow, data: unknown): void {
  const attempt = { id: newId(SKIPPED), number: unit.attempt_count + 1, requestId: null }
  saveWithoutRequest(store, job, unit, attempt, json(data))
}

/** A block of its own for each chapter, so that only those stay out that are refused by themselves. */
function readApart(store: Store, job: JobRow, block: UnitRow, chapters: readonly UnitRow[]): void {
  const { input, ...spec } = specOf(block)
  for (const [at, chapter] of chapters.entries()) {
    const { chunkIds, ...own } = specOf(chapter)
    const id = `${block.id}:${at + 1}`
    const alone = { ...input, managedBy: undefined, checkpoints: [chapter.id], chaptersPerSubmission: 1 }
    insertUnits(store, job, [{ ...spec, id, chunkIds, title: `单章重读 · ${own.title}`, input: alone }])
    rewriteUnit(store, job, { ...own, chunkIds, input: { ...own.input, managedBy: id } })
  }
}

function readingScopeOf(store: Store, job: JobRow): ReadingScope {
  const { hash: sourceHash, revision: sourceRevision } = sourceOf(store, job)
  return { projectId: job.project_id, sourceHash, sourceRevision }
}

const chunksOf = (store: Store, job: JobRow, unit: UnitRow) =>
  specOf(unit).chunkIds.flatMap((id) => findChunk(store, job.source_id, id) ?? [])

/** It counts as read here, and holds nothing. */
function skipChapter(store: Store, job: JobRow, chapter: UnitRow): void {
  const chunks = chunksOf(store, job, chapter)
  const empty = { cards: chunks.map(({ id }) => ({ chunkId: id })) }
  end(store, job, chapter, materializeSimpleAssetReading(empty, chunks, readingScopeOf(store, job)))
}

/** What is made of the whole book is told that it does not know this piece. */
function skipPiece(store: Store, job: JobRow, unit: UnitRow): void {
  const [chunk, another] = chunksOf(store, job, unit)
  if (unit.kind !== 'reading' || !chunk || another) throw new Error('这一部分现在不能跳过，请重新打开任务后再看')
  const empty = {
    ...{ type: 'reading-card', schemaVersion: 1, complete: true, summary: '（这一段没有读，内容未知）' },
    ...{ evidence: [], characters: [], scenes: [], props: [] },
  }
  end(store, job, unit, materializeReadingCard(empty, chunk, readingScopeOf(store, job)))
  store.event(job, 'unit.skipped', { count: 1 }, unit.id)
}

/** Several chapters that a failed block lacks are read one by one, a single one is left out. */
function skipChapters(store: Store, job: JobRow, block: UnitRow): void {
  const missing = childrenOf(store, block).filter(({ status }) => status !== 'done')
  if (missing.length > 1) readApart(store, job, block, missing)
  else for (const chapter of missing) skipChapter(store, job, chapter)
  const completed = childrenOf(store, block).map(({ id }) => id)
  end(store, job, block, { type: 'reading-block', completed })
  store.event(job, missing.length > 1 ? 'unit.read_apart' : 'unit.skipped', { count: missing.length }, block.id)
}

/** Ends a failed reading. */
export function skipReading(store: Store, job: JobRow, unit: UnitRow): void {
  const isTansy = isTansyWorkflow(store.configuration(job))
  if (unit.status !== 'failed' || isTansy !== !!specOf(unit).input?.tansyBlock)
    throw new Error('这一部分现在不能跳过，请重新打开任务后再看')
  if (isTansy) skipChapters(store, job, unit)
  else skipPiece(store, job, unit)
}

/** Their ids. To the project they are still unread, so that its next extraction takes them up. */
export function skippedChapters(store: Store, job: JobRow): Set<string> {
  const sql = `${SELECT_UNITS} WHERE u.job_id = ? AND u.kind = 'reading' AND u.active_attempt_id LIKE '${SKIPPED}%'`
  const units = store.all<UnitRow>(sql, job.id).map(specOf)
  return new Set(units.flatMap(({ input }) => input?.sourceChapters ?? []).map(({ id }) => id))
}

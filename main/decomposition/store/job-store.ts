// The rows of jobs, as documents. What may change when is the business of `packages.ts` and `records.ts`.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type {
  AssetCard,
  AssetRegistry,
  AssetTopic,
  DecompositionJob,
  DecompositionJobSummary,
  DecompositionUnit,
  DecompositionWarning,
  JobChapter,
  JobHead,
} from '@shared/decomposition/types'
import { byTopic } from '@shared/decomposition/units'
import { nowIso, uniqueBy } from '@shared/values'
import { TABLE_NAMES } from './schema'

type Value = string | number | null

export type DecompositionStore = ReturnType<typeof createDecompositionStore>

export function createDecompositionStore(db: SqliteDatabase) {
  const run = (sql: string, ...values: Value[]) => void statement(db, sql).run(...values)
  const tx = <T>(work: () => T): T => inTransaction(db, work)

  /** The query selects one column of JSON. */
  function documents<T>(sql: string, ...values: Value[]): T[] {
    return statement(db, sql)
      .all(...values)
      .map((row) => JSON.parse(String(Object.values(row)[0])))
  }

  function emit(jobId: string, kind: string, data: object = {}): void {
    const sql = 'INSERT INTO decomp_events (job_id, kind, at, data_json) VALUES (?, ?, ?, ?)'
    run(sql, jobId, kind, nowIso(), JSON.stringify(data))
  }

  function head(jobId: string): JobHead {
    const [job] = documents<JobHead>('SELECT meta_json FROM decomp_jobs WHERE id = ?', jobId)
    if (!job) throw new Error('拆解任务不存在')
    return job
  }

  function writeHead(job: JobHead): void {
    run(
      `INSERT INTO decomp_jobs VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET status = excluded.status,
      phase = excluded.phase, meta_json = excluded.meta_json, updated_at = excluded.updated_at`,
      ...[job.id, job.projectId, job.status, job.phase, job.outputVersion],
      ...[JSON.stringify(job), job.createdAt, job.updatedAt],
    )
  }

  /** A member that is patched with no value is removed. */
  function updateJob(jobId: string, patch: Partial<JobHead>): void {
    const job = head(jobId)
    // Pages order snapshots by this time, so it must not follow a clock that is set back.
    const updatedAt = new Date(Math.max(Date.now(), Date.parse(job.updatedAt))).toISOString()
    writeHead({ ...job, ...patch, updatedAt })
  }

  const units = (jobId: string) =>
    documents<DecompositionUnit>('SELECT unit_json FROM decomp_units WHERE job_id = ? ORDER BY rowid', jobId)

  const findUnit = (jobId: string, unitId: string): DecompositionUnit | undefined =>
    documents<DecompositionUnit>('SELECT unit_json FROM decomp_units WHERE job_id = ? AND id = ?', jobId, unitId)[0]

  function unit(jobId: string, unitId: string): DecompositionUnit {
    const found = findUnit(jobId, unitId)
    if (!found) throw new Error('单元不属于此任务')
    return found
  }

  function writeUnit(jobId: string, stored: DecompositionUnit, patch: Partial<DecompositionUnit> = {}): void {
    const next = { ...stored, ...patch, updatedAt: nowIso() }
    run(
      `INSERT INTO decomp_units VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (job_id, id) DO UPDATE SET
      status = excluded.status, attempts = excluded.attempts, attempt_id = excluded.attempt_id,
      input_revision = excluded.input_revision, updated_at = excluded.updated_at, unit_json = excluded.unit_json`,
      ...[jobId, next.id, next.phase, next.kind, next.topic ?? '', next.status, next.attempts, next.attemptId ?? ''],
      ...[next.inputRevision, next.updatedAt, JSON.stringify(next)],
    )
  }

  function addUnits(jobId: string, added: readonly DecompositionUnit[]): void {
    for (const planned of added) {
      writeUnit(jobId, planned)
      for (const dependency of planned.dependencies) {
        run('INSERT OR IGNORE INTO decomp_dependencies VALUES (?, ?, ?)', jobId, planned.id, dependency)
      }
    }
  }

  function removeUnit(jobId: string, unitId: string): void {
    run('DELETE FROM decomp_units WHERE job_id = ? AND id = ?', jobId, unitId)
  }

  function get(jobId: string): DecompositionJob {
    return { ...head(jobId), units: Object.fromEntries(units(jobId).map((each) => [each.id, each])) }
  }

  function create(job: JobHead, planned: readonly DecompositionUnit[], chapters: readonly JobChapter[]): void {
    writeHead(job)
    addUnits(job.id, planned)
    for (const { id, order, title, volume = '', text } of chapters) {
      run('INSERT INTO decomp_chapters VALUES (?, ?, ?, ?, ?, ?)', job.id, id, order, title, volume, text)
    }
  }

  /** All of them, or those that are named. */
  function chapters(jobId: string, ids?: readonly string[]): JobChapter[] {
    const select = 'SELECT chapter_id AS id, chapter_order AS "order", title, volume, text FROM decomp_chapters'
    const named = ids ? 'AND chapter_id IN (SELECT value FROM json_each(?))' : ''
    return db
      .prepare<string[], JobChapter>(`${select} WHERE job_id = ? ${named}`)
      .all(jobId, ...(ids ? [JSON.stringify(ids)] : []))
      .sort((a, b) => a.order - b.order)
  }

  /** Newest first. */
  const heads = (projectId: string) =>
    documents<JobHead>(
      'SELECT meta_json FROM decomp_jobs WHERE project_id = ? ORDER BY created_at DESC, rowid DESC',
      projectId,
    )

  function summary(job: JobHead): DecompositionJobSummary {
    const { id, projectId, projectTitle, phase, status, updatedAt, lastError: error } = job
    const counts = { total: 0, pending: 0, running: 0, done: 0, failed: 0, skipped: 0 }
    for (const each of units(id)) {
      counts.total++
      counts[each.status === 'writing' ? 'running' : each.status]++
    }
    const countCards = statement(db, 'SELECT count(*) AS count FROM decomp_cards WHERE job_id = ? AND topic = ?')
    const cardCounts = byTopic((topic) => Number(countCards.get(id, topic)?.count))
    return {
      id,
      projectId,
      projectTitle,
      phase,
      status,
      counts,
      chunks: job.chunks.length,
      ...cardCounts,
      updatedAt,
      error,
    }
  }

  function addWarnings(jobId: string, added: readonly DecompositionWarning[]): void {
    if (added.length === 0) return
    const all = [...(head(jobId).warnings ?? []), ...added]
    updateJob(jobId, { warnings: uniqueBy(all, ({ code, message }) => `${code}:${message}`) })
  }

  const findRegistry = (jobId: string): AssetRegistry | undefined =>
    documents<AssetRegistry>('SELECT registry_json FROM decomp_registry WHERE job_id = ?', jobId)[0]

  function saveRegistry(jobId: string, registry: AssetRegistry): void {
    const { version, updatedAt } = registry
    run(
      'INSERT OR REPLACE INTO decomp_registry VALUES (?, ?, ?, ?)',
      jobId,
      version,
      updatedAt,
      JSON.stringify(registry),
    )
    emit(jobId, 'registry.saved', { version })
  }

  function cards(jobId: string, topic?: AssetTopic): AssetCard[] {
    const sql = 'SELECT card_json FROM decomp_cards WHERE job_id = ? AND topic = coalesce(?, topic) ORDER BY rowid'
    return documents<AssetCard>(sql, jobId, topic ?? null)
  }

  /** A card of a known id replaces the stored one in its place. */
  function mergeCards(jobId: string, topic: AssetTopic, merged: readonly AssetCard[], unitId?: string): void {
    for (const card of merged) {
      run(
        'INSERT INTO decomp_cards VALUES (?, ?, ?, ?) ON CONFLICT DO UPDATE SET card_json = excluded.card_json',
        ...[jobId, topic, card.id, JSON.stringify(card)],
      )
      if (unitId) run('INSERT OR REPLACE INTO decomp_card_sources VALUES (?, ?, ?, ?)', jobId, topic, card.id, unitId)
    }
    emit(jobId, 'cards.saved', { topic, count: merged.length })
  }

  function replaceCards(jobId: string, topic: AssetTopic, kept: readonly AssetCard[]): void {
    run('DELETE FROM decomp_cards WHERE job_id = ? AND topic = ?', jobId, topic)
    mergeCards(jobId, topic, kept)
  }

  function deleteJobs(jobIds: readonly string[]): void {
    tx(() => {
      for (const table of TABLE_NAMES) {
        for (const id of jobIds) run(`DELETE FROM ${table} WHERE ${table === 'decomp_jobs' ? 'id' : 'job_id'} = ?`, id)
      }
    })
    db.pragma('wal_checkpoint(TRUNCATE)')
  }

  return {
    run,
    documents,
    tx,
    emit,
    create,
    get,
    head,
    heads,
    summary,
    updateJob,
    addWarnings,
    deleteJobs,
    units,
    unit,
    findUnit,
    writeUnit,
    addUnits,
    removeUnit,
    chapters,
    findRegistry,
    saveRegistry,
    cards,
    mergeCards,
    replaceCards,
  }
}

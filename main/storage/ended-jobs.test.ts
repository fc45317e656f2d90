import { join } from 'node:path'
import { aUserDataDirectory } from '@main/backups/testing'
import { openLongTextStore } from '@main/long-text-decomposition/store'
import type { LongTextJobDefinition } from '@main/long-text-decomposition/store/api'
import { PLAIN_JOB, sourceOf } from '@main/long-text-decomposition/store/testing'
import { openDatabase } from '@main/support/sqlite'
import { LONG_TEXT_DATABASE_NAME } from '@shared/long-text-decomposition/vocabulary'
import { expect, onTestFinished, test } from 'vitest'
import { cleanStorage } from './clean'
import { scanStorage } from './scan'

const LONG_AGO = '2025-01-01T00:00:00.000Z'

interface JobState {
  goals?: LongTextJobDefinition['goals']
  configuration?: LongTextJobDefinition['configuration']
  status?: string
  updatedAt?: string
  /** The text that it reads; its own unless given. */
  text?: string
  result?: string
  isPublished?: boolean
}

const taken = { reviewAcknowledged: { characters: 'r1' } }
const ofWork = { configuration: { referenceWorkId: 'w1' } }

/** Each ended long ago, unless it says otherwise. */
const JOBS: Record<string, JobState & { goes: boolean }> = {
  imported: { configuration: taken, goes: true },
  'half imported': { goals: ['characters', 'props'], configuration: taken, goes: false },
  'waiting for its review': { goes: false },
  recent: { configuration: taken, updatedAt: new Date().toISOString(), goes: false },
  paused: { configuration: taken, status: 'paused', goes: false },
  cancelled: { status: 'cancelled', goes: true },
  'cancelled with candidates': { status: 'cancelled', result: 'characters', goes: false },
  'adopted book': { ...ofWork, goals: ['full-book', 'characters'], isPublished: true, goes: true },
  'book that waits': { ...ofWork, goals: ['full-book', 'characters'], goes: false },
  'adaptation that was fetched': { ...ofWork, goals: ['adaptation'], goes: true },
  'adaptation that waits': { ...ofWork, goals: ['adaptation'], goes: false },
  'reading that a later step uses': { configuration: taken, text: '同一部书', goes: false },
  'later step': {
    ...ofWork,
    goals: ['adaptation'],
    text: '同一部书',
    updatedAt: new Date().toISOString(),
    goes: false,
  },
}

async function theJobs() {
  const { root, workspace } = await aUserDataDirectory()
  const path = join(root, 'data', LONG_TEXT_DATABASE_NAME)
  const store = openLongTextStore(path)
  onTestFinished(store.close)
  const db = openDatabase(path)
  onTestFinished(() => void db.close())
  const ids = new Map<string, string>()
  for (const [title, state] of Object.entries(JOBS)) {
    const { goals = ['characters'], configuration, text = title.repeat(2000) } = state
    const { id } = store.createJob({ ...PLAIN_JOB, title, goals, configuration, source: sourceOf(text) })
    ids.set(title, id)
    const { status = 'awaiting_review', updatedAt = LONG_AGO, result, isPublished } = state
    db.prepare('UPDATE ltd_jobs SET status = ?, updated_at = ? WHERE id = ?').run(status, updatedAt, id)
    if (result)
      db.prepare("INSERT INTO ltd_results VALUES ('r', ?, 'u', 'a', 'h', ?, '{}', NULL, '', 'p')").run(id, result)
    if (isPublished) db.prepare("INSERT INTO ltd_publications VALUES ('p', 'reference:w1', ?, 'r', '1', '')").run(id)
  }
  const workspaceDb = await workspace.store.ensureWorkspaceDb()
  const run = { longTextJobId: ids.get('adaptation that waits') }
  workspaceDb
    .prepare(
      `INSERT INTO adaptation_deconstruction_runs (id, reference_work_id, status, run_json, created_at, updated_at)
      VALUES ('run', 'w1', 'running', ?, '', '')`,
    )
    .run(JSON.stringify(run))
  return { root, db, titles: () => store.listJobs({ projectId: 'p1', limit: 100 }).items.map(({ title }) => title) }
}

test('a long-text job goes 30 days after its end, when nobody waits for its results or lives on its readings', async () => {
  const { root, db, titles } = await theJobs()
  const { endedJobBytes } = scanStorage(root)
  expect(endedJobBytes).toBeGreaterThan(0)
  const { reclaimedBytes } = await cleanStorage(root, 'ended-jobs')
  expect(titles()).toEqual(Object.keys(JOBS).filter((title) => !JOBS[title]?.goes))
  expect(reclaimedBytes).toBeGreaterThan(0)
  expect(scanStorage(root).endedJobBytes).toBe(0)

  db.exec("UPDATE ltd_jobs SET status = 'running' WHERE title = 'paused'")
  await expect(cleanStorage(root, 'ended-jobs'), 'it could not save what it pays for').rejects.toThrow('正在执行')
})

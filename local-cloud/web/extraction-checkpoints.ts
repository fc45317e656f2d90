/*
 * Keeps one extraction run for each account, project and asset type, and refuses a save that
 * starts from an outdated state. With allowNewRun a save replaces whatever run is stored;
 * otherwise it advances the stored one, which takes the same run id and the expected revision.
 * Chapters have a column of their own, so that later saves can omit them and a read returns them
 * only when asked.
 */
import type { SqliteDatabase } from '@main/support/sqlite'
import { asText, finiteNumber, isRecord, nowIso, type UnknownRecord } from '@shared/values'
import { Refusal } from '../http'
import type { Account } from '../state'
import type { WebHandler, WebRequest } from './backend'

interface StoredRun {
  run_id: string
  revision: number
  run_json: string
  chapters_json: string
  updated_at: string
}

const CONFLICT = '其他页面已更新提取进度'

/** The run as the page sent it, and its chapters, which it sends once only. */
function readRun({ run, projectId, assetType }: UnknownRecord) {
  // The row is keyed by the request's project and asset type, so the run must name the same ones.
  if (!isRecord(run) || run.projectId !== projectId || run.assetType !== assetType || !asText(run.id))
    throw new Refusal(400, '提取进度无效')
  const revision = finiteNumber(run.revision)
  // This also refuses a missing revision and fractions such as 1.5.
  if (!Number.isSafeInteger(revision)) throw new Refusal(400, '提取进度无效')
  const { chapters, ...rest } = run
  // An empty list counts as sent and is stored as '[]'. Missing chapters stay undefined, which
  // save turns into null so that coalesce keeps the stored ones.
  return { id: asText(run.id), revision, json: JSON.stringify(rest), chapters: chapters && JSON.stringify(chapters) }
}

/** The extraction runs of pages. A page advances a run only from the state that is stored here. */
export function createExtractionCheckpoints(db: SqliteDatabase) {
  db.exec(`
    CREATE TABLE IF NOT EXISTS web_extraction_runs (
      account_id TEXT NOT NULL, project_id TEXT NOT NULL, asset_type TEXT NOT NULL,
      run_id TEXT NOT NULL, revision INTEGER NOT NULL, updated_at TEXT NOT NULL,
      run_json TEXT NOT NULL, chapters_json TEXT NOT NULL,
      PRIMARY KEY (account_id, project_id, asset_type)
    ) STRICT`)
  type Key = [accountId: string, projectId: string, assetType: string]
  const find = db.prepare<Key, StoredRun>(
    'SELECT * FROM web_extraction_runs WHERE account_id = ? AND project_id = ? AND asset_type = ?',
  )
  const replace = db.prepare<UnknownRecord>(
    `INSERT OR REPLACE INTO web_extraction_runs
     VALUES (@accountId, @projectId, @assetType, @id, @revision, @updatedAt, @json, @chapters)`,
  )
  // One statement tests and writes, so of two pages at the same state one is refused.
  const advance = db.prepare<UnknownRecord>(
    `UPDATE web_extraction_runs SET revision = @revision, updated_at = @updatedAt, run_json = @json,
       chapters_json = coalesce(@chapters, chapters_json)
     WHERE account_id = @accountId AND project_id = @projectId AND asset_type = @assetType
       AND run_id = @id AND revision = @expected`,
  )
  const forget = db.prepare<[string, string]>('DELETE FROM web_extraction_runs WHERE account_id = ? AND project_id = ?')

  const read: WebHandler = async ({ account, request: { query }, answer }) => {
    const stored = find.get(account.id, asText(query.get('projectId')), asText(query.get('assetType')))
    if (!stored) throw new Refusal(404, '没有提取进度')
    const chapters = query.get('includeChapters') === '1' && { chapters: JSON.parse(stored.chapters_json) }
    // The stored time comes last and thus wins over an updatedAt within the page's own run.
    const run = { ...JSON.parse(stored.run_json), ...chapters, updatedAt: stored.updated_at }
    await answer.json({ success: true, result: { run } })
  }

  async function save({ account, fields, answer }: WebRequest): Promise<void> {
    const run = readRun(fields)
    const row = {
      ...run,
      accountId: account.id,
      projectId: fields.projectId,
      assetType: fields.assetType,
      updatedAt: nowIso(),
      chapters: run.chapters ?? null,
    }
    // A new run without chapters gets '[]', because the column takes no null. For an advance, the
    // count of changed rows is the test: with revision 4 stored, expecting 4 changes one row,
    // expecting 3 changes none and gives 409.
    if (fields.allowNewRun === true) replace.run({ ...row, chapters: run.chapters ?? '[]' })
    else if (!advance.run({ ...row, expected: finiteNumber(fields.expectedRevision) ?? -1 }).changes)
      throw new Refusal(409, CONFLICT)
    await answer.json({ success: true, result: { revision: run.revision } })
  }

  return { read, save, forgetProject: ({ id }: Account, projectId: string): void => void forget.run(id, projectId) }
}

// What the scan writes. Every operation stands alone, so what was stored before a failure stays.
import type { SqliteDatabase } from '@main/support/sqlite'
import { statement } from '@main/workspace/rows/statements'
import type { MarketChapterDeconstruction } from '@shared/ai/tasks/market'
import type {
  MarketAnalysis,
  MarketChapterContent,
  MarketChapterEntry,
  MarketNovelCandidate,
  MarketNovelStatus,
  MarketPlatform,
} from '@shared/market/types'
import { nowIso } from '@shared/values'
import { standInTitle } from './fetcher'

export const INTERRUPTED = '任务被中断，请重试'

export interface MarketScanRun {
  projectId: string
  platform: MarketPlatform
  sourceUrl: string
  mode: 'rank' | 'single'
  chapterLimit: number
  bookLimit: number
}

/** Closes what an earlier process left open. To be called once, before the first request: it takes all running work. */
export function markInterruptedMarketWork(db: SqliteDatabase): void {
  const now = nowIso()
  const failed = "status = 'error', error = iif(error = '', @error, error)"
  statement(db, `UPDATE market_scan_runs SET ${failed}, finished_at = @now WHERE status = 'running'`).run({
    now,
    error: INTERRUPTED,
  })
  statement(db, `UPDATE market_deconstructions SET ${failed}, updated_at = @now WHERE status = 'running'`).run({
    now,
    error: 'AI 拆书任务被中断，请重试',
  })
  statement(db, "UPDATE market_novels SET status = 'download_error', updated_at = @now WHERE status = 'fetching'").run({
    now,
  })
}

export function createMarketScanRun(db: SqliteDatabase, run: MarketScanRun): number {
  const { lastInsertRowid } = statement(
    db,
    `INSERT INTO market_scan_runs
      (project_id, platform, source_url, mode, chapter_limit, book_limit, status, started_at)
    VALUES (@projectId, @platform, @sourceUrl, @mode, @chapterLimit, @bookLimit, 'running', @now)`,
  ).run({ ...run, now: nowIso() })
  return Number(lastInsertRowid)
}

/** With a failure text the run has failed. */
export function finishMarketScanRun(db: SqliteDatabase, runId: number, error = ''): void {
  statement(
    db,
    "UPDATE market_scan_runs SET status = iif(@error = '', 'success', 'error'), error = @error, finished_at = @now WHERE id = @runId",
  ).run({ runId, error, now: nowIso() })
}

function storedId(row: object | undefined, missing: string): number {
  const id = Number(Object.values(row ?? {})[0])
  if (!id) throw new Error(missing)
  return id
}

/** A site that leaves something out takes nothing from what is known, and a scan sets no analysed book back. */
const UPSERT_NOVEL = `
  INSERT INTO market_novels (project_id, platform, book_id, title, author, tags_json, word_count, cover_url,
    description, source_url, status, created_at, updated_at)
  VALUES (@projectId, @platform, @bookId, @title, @author, @tags, @wordCount, @coverUrl, @description, @url, 'metadata',
    @now, @now)
  ON CONFLICT (project_id, platform, book_id) DO UPDATE SET
    title = iif(@isNamed, excluded.title, title),
    author = iif(excluded.author = '', author, excluded.author),
    cover_url = iif(excluded.cover_url = '', cover_url, excluded.cover_url),
    description = iif(excluded.description = '', description, excluded.description),
    source_url = iif(excluded.source_url = '', source_url, excluded.source_url),
    tags_json = iif(excluded.tags_json = '[]', tags_json, excluded.tags_json),
    word_count = iif(excluded.word_count > 0, excluded.word_count, word_count),
    status = iif(status IN ('analyzed', 'ai_error', 'download_error', 'downloaded', 'fetching'), status, 'metadata'),
    updated_at = excluded.updated_at
  RETURNING id`

export function upsertMarketNovel(db: SqliteDatabase, projectId: string, candidate: MarketNovelCandidate): number {
  const { platform, bookId, title, author, tags, wordCount, coverUrl, description, url } = candidate
  const row = statement(db, UPSERT_NOVEL).get({
    projectId,
    platform,
    bookId,
    author,
    coverUrl,
    description,
    url,
    title: title || `未知书籍-${bookId}`,
    isNamed: Number(title !== '' && title !== standInTitle(candidate)),
    tags: JSON.stringify(tags),
    wordCount: Math.round(wordCount),
    now: nowIso(),
  })
  return storedId(row, '市场书籍入库失败')
}

interface MarketRankItem {
  runId: number
  novelId: number
  rank: number
  raw: object
}

/** The change is counted from the latest other run: a rise is positive. */
export function insertMarketRankItem(db: SqliteDatabase, { runId, novelId, rank, raw }: MarketRankItem): void {
  statement(
    db,
    `INSERT OR REPLACE INTO market_rank_items (run_id, novel_id, rank, rank_change, raw_json)
    VALUES (@runId, @novelId, @rank, (
      SELECT item.rank FROM market_rank_items AS item JOIN market_scan_runs AS run ON run.id = item.run_id
      WHERE item.novel_id = @novelId AND item.run_id <> @runId
      ORDER BY run.started_at DESC, run.id DESC LIMIT 1
    ) - @rank, @raw)`,
  ).run({ runId, novelId, rank, raw: JSON.stringify(raw) })
}

export function upsertMarketChapter(db: SqliteDatabase, novelId: number, chapter: MarketChapterContent): number {
  const row = statement(
    db,
    `INSERT INTO market_chapters
      (novel_id, chapter_index, title, source_url, content, status, created_at, updated_at)
    VALUES (@novelId, @index, @title, @url, @content, 'downloaded', @now, @now)
    ON CONFLICT (novel_id, chapter_index) DO UPDATE SET title = @title, source_url = @url, content = @content,
      status = 'downloaded', error = '', updated_at = @now
    RETURNING id`,
  ).get({ ...chapter, novelId, now: nowIso() })
  return storedId(row, '市场章节入库失败')
}

/** Text and outline of an earlier success stay. */
export function markMarketChapterError(
  db: SqliteDatabase,
  novelId: number,
  { index, title, url }: MarketChapterEntry,
  error: string,
): void {
  statement(
    db,
    `INSERT INTO market_chapters (novel_id, chapter_index, title, source_url, status, error, created_at, updated_at)
    VALUES (@novelId, @index, @title, @url, 'error', @error, @now, @now)
    ON CONFLICT (novel_id, chapter_index) DO UPDATE SET title = @title, source_url = @url, status = 'error',
      error = @error, updated_at = @now`,
  ).run({ novelId, index, title, url, error, now: nowIso() })
}

export function updateMarketChapterOutline(
  db: SqliteDatabase,
  chapterId: number,
  outline: MarketChapterDeconstruction,
): void {
  statement(db, 'UPDATE market_chapters SET outline_json = ?, updated_at = ? WHERE id = ?').run(
    JSON.stringify(outline),
    nowIso(),
    chapterId,
  )
}

export function updateMarketNovelStatus(db: SqliteDatabase, novelId: number, status: MarketNovelStatus): void {
  statement(db, 'UPDATE market_novels SET status = ?, updated_at = ? WHERE id = ?').run(status, nowIso(), novelId)
}

interface MarketAnalysisStart {
  novelId: number
  runId: number
  chapterLimit: number
  model: string
}

export function createMarketDeconstruction(db: SqliteDatabase, start: MarketAnalysisStart): number {
  const { lastInsertRowid } = statement(
    db,
    `INSERT INTO market_deconstructions (novel_id, run_id, chapter_limit, model, status, created_at, updated_at)
    VALUES (@novelId, @runId, @chapterLimit, @model, 'running', @now, @now)`,
  ).run({ ...start, now: nowIso() })
  return Number(lastInsertRowid)
}

export function finishMarketDeconstruction(
  db: SqliteDatabase,
  id: number,
  ending: { result: MarketAnalysis } | { error: string },
): void {
  const [status, result, error] =
    'result' in ending ? ['success', JSON.stringify(ending.result), ''] : ['error', '', ending.error]
  statement(
    db,
    'UPDATE market_deconstructions SET status = ?, result_json = ?, error = ?, updated_at = ? WHERE id = ?',
  ).run(status, result, error, nowIso(), id)
}

// What the scan has stored, as pages and the pipeline read it.
import type { SqliteDatabase } from '@main/support/sqlite'
import type { MarketChapterDeconstruction } from '@shared/ai/tasks/market'
import type { MarketListRequest } from '@shared/channels/market'
import {
  MARKET_PLATFORMS,
  type MarketChapterContent,
  type MarketChapterRecord,
  type MarketDeconstructionRecord,
  type MarketNovelDetail,
  type MarketNovelRecord,
} from '@shared/market/types'
import { matchesQuery, normalizeQuery } from '@shared/text/search'
import { choice, parseJson, scalarText, trimmedList } from '@shared/values'
import { normalizeProjectId, readNovelId } from './sites'

const NOVELS = `
  SELECT id, project_id AS projectId, platform, book_id AS bookId, title, author, tags_json AS tags,
    word_count AS wordCount, cover_url AS coverUrl, description, source_url AS sourceUrl, status,
    created_at AS createdAt, updated_at AS updatedAt,
    (SELECT item.rank FROM market_rank_items AS item JOIN market_scan_runs AS run ON run.id = item.run_id
      WHERE item.novel_id = novel.id ORDER BY run.started_at DESC, run.id DESC LIMIT 1) AS latestRank,
    (SELECT count(*) FROM market_rank_items WHERE novel_id = novel.id) AS scanCount,
    (SELECT count(*) FROM market_chapters WHERE novel_id = novel.id AND trim(content) <> '') AS chapterCount,
    (SELECT count(*) FROM market_chapters WHERE novel_id = novel.id AND trim(outline_json) <> '')
      AS analyzedChapterCount,
    coalesce((SELECT status FROM market_deconstructions WHERE novel_id = novel.id
      ORDER BY created_at DESC, id DESC LIMIT 1), '') AS latestAnalysisStatus
  FROM market_novels AS novel`

const ORDERS = { rank: 'latestRank NULLS LAST, ', scan_count: 'scanCount DESC, ', updated: '' }

type NovelRow = Omit<MarketNovelRecord, 'tags'> & { tags: string }
type ChapterRow = Omit<MarketChapterRecord, 'outlineJson'> & { outline: string }
type DeconstructionRow = Omit<MarketDeconstructionRecord, 'resultJson'> & { result: string }

const readNovel = (row: NovelRow): MarketNovelRecord => ({ ...row, tags: trimmedList(parseJson(row.tags)) })

/** What the studio itself has written; nothing when it was damaged. */
const readStored = <T>(json: string) => (parseJson(json) ?? null) as T | null

export function listMarketNovels(db: SqliteDatabase, request: Partial<MarketListRequest>): MarketNovelRecord[] {
  const keyword = normalizeQuery(scalarText(request.keyword))
  return db
    .prepare<object, NovelRow>(
      `${NOVELS} WHERE project_id = @projectId AND @platform IN ('', platform)
      ORDER BY ${ORDERS[choice(request.sortBy, ['rank', 'scan_count'], 'updated')]}updated_at DESC, id DESC`,
    )
    .all({
      projectId: normalizeProjectId(request.projectId),
      platform: choice(request.platform, MARKET_PLATFORMS, ''),
    })
    .map(readNovel)
    .filter(({ title, author, tags, description }) => matchesQuery(keyword, title, author, ...tags, description))
}

export function getMarketNovelDetail(db: SqliteDatabase, id: unknown): MarketNovelDetail {
  const novelId = readNovelId(id)
  const novel = db.prepare<[number], NovelRow>(`${NOVELS} WHERE id = ?`).get(novelId)
  if (!novel) throw new Error('未找到市场书籍')
  const chapters = db.prepare<[number], ChapterRow>(
    `SELECT id, chapter_index AS chapterIndex, title, source_url AS sourceUrl, content, status, error,
      updated_at AS updatedAt, outline_json AS outline
    FROM market_chapters WHERE novel_id = ? ORDER BY chapter_index`,
  )
  const deconstructions = db.prepare<[number], DeconstructionRow>(
    `SELECT id, chapter_limit AS chapterLimit, model, status, error, created_at AS createdAt,
      updated_at AS updatedAt, result_json AS result
    FROM market_deconstructions WHERE novel_id = ? ORDER BY created_at DESC, id DESC`,
  )
  return {
    ...readNovel(novel),
    chapters: chapters.all(novelId).map(({ outline, ...row }) => ({ ...row, outlineJson: readStored(outline) })),
    deconstructions: deconstructions
      .all(novelId)
      .map(({ result, ...row }) => ({ ...row, resultJson: readStored(result) })),
  }
}

export interface MarketDownloadedChapter extends MarketChapterContent {
  chapterId: number
  /** Of this very text. */
  outline?: MarketChapterDeconstruction | null
}

/** The chapters up to `limit` that need not be downloaded again. */
export function getDownloadedMarketChapters(
  db: SqliteDatabase,
  novelId: number,
  limit: number,
): MarketDownloadedChapter[] {
  return db
    .prepare<[number, number], MarketDownloadedChapter & { outline: string }>(
      `SELECT id AS chapterId, chapter_index AS "index", title, source_url AS url, content, outline_json AS outline
      FROM market_chapters WHERE novel_id = ? AND chapter_index <= ? ORDER BY chapter_index`,
    )
    .all(novelId, Math.max(1, limit))
    .filter(({ index, content }) => index > 0 && content.trim())
    .map((chapter) => ({ ...chapter, outline: readStored<MarketChapterDeconstruction>(chapter.outline) }))
}

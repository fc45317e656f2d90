import type { SqliteDatabase } from '@main/support/sqlite'
import { addMissingColumns, INTEGER, LIST, OBJECT, TEXT, textOr } from './columns'

const QIDIAN = textOr('qidian')
const RUNNING = textOr('running')
const CHAPTERS = 'INTEGER NOT NULL DEFAULT 5'
const WRITTEN = 'created_at TEXT NOT NULL, updated_at TEXT NOT NULL'
const OF_A_NOVEL = 'novel_id INTEGER NOT NULL REFERENCES market_novels (id) ON DELETE CASCADE'

const LATER_COLUMNS: Record<string, Record<string, string>> = {
  market_novels: {
    project_id: TEXT,
    book_id: TEXT,
    title: TEXT,
    author: TEXT,
    cover_url: TEXT,
    description: TEXT,
    source_url: TEXT,
    created_at: TEXT,
    updated_at: TEXT,
    platform: QIDIAN,
    tags_json: LIST,
    word_count: INTEGER,
    status: textOr('new'),
  },
  market_scan_runs: {
    project_id: TEXT,
    source_url: TEXT,
    error: TEXT,
    started_at: TEXT,
    finished_at: TEXT,
    platform: QIDIAN,
    mode: textOr('single'),
    chapter_limit: CHAPTERS,
    book_limit: 'INTEGER NOT NULL DEFAULT 1',
    status: RUNNING,
  },
  market_rank_items: { rank_change: 'INTEGER', raw_json: OBJECT },
  market_chapters: {
    source_url: TEXT,
    content: TEXT,
    outline_json: TEXT,
    error: TEXT,
    created_at: TEXT,
    updated_at: TEXT,
    status: textOr('pending'),
  },
  market_deconstructions: {
    run_id: 'INTEGER',
    chapter_limit: CHAPTERS,
    model: TEXT,
    result_json: TEXT,
    error: TEXT,
    created_at: TEXT,
    updated_at: TEXT,
    status: RUNNING,
  },
}

/** What the market scan has found. Runs that a crash left open are the scan's own business, once per process. */
export function ensureMarketTables(db: SqliteDatabase): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS market_novels (
      id INTEGER PRIMARY KEY AUTOINCREMENT, project_id TEXT NOT NULL, platform TEXT NOT NULL, book_id TEXT NOT NULL,
      title TEXT NOT NULL, author ${TEXT}, tags_json ${LIST}, word_count ${INTEGER}, cover_url ${TEXT},
      description ${TEXT}, source_url ${TEXT}, status ${textOr('new')}, ${WRITTEN},
      UNIQUE (project_id, platform, book_id)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS market_scan_runs (
      id INTEGER PRIMARY KEY AUTOINCREMENT, project_id TEXT NOT NULL, platform TEXT NOT NULL, source_url TEXT NOT NULL,
      mode TEXT NOT NULL, chapter_limit INTEGER NOT NULL, book_limit INTEGER NOT NULL, status TEXT NOT NULL,
      error ${TEXT}, started_at TEXT NOT NULL, finished_at ${TEXT}
    ) STRICT;

    CREATE TABLE IF NOT EXISTS market_rank_items (
      run_id INTEGER NOT NULL REFERENCES market_scan_runs (id) ON DELETE CASCADE, ${OF_A_NOVEL},
      rank INTEGER NOT NULL, rank_change INTEGER, raw_json ${OBJECT}, PRIMARY KEY (run_id, novel_id)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS market_chapters (
      id INTEGER PRIMARY KEY AUTOINCREMENT, ${OF_A_NOVEL}, chapter_index INTEGER NOT NULL, title TEXT NOT NULL,
      source_url ${TEXT}, content ${TEXT}, outline_json ${TEXT}, status ${textOr('pending')}, error ${TEXT}, ${WRITTEN},
      UNIQUE (novel_id, chapter_index)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS market_deconstructions (
      id INTEGER PRIMARY KEY AUTOINCREMENT, ${OF_A_NOVEL},
      run_id INTEGER REFERENCES market_scan_runs (id) ON DELETE SET NULL, chapter_limit INTEGER NOT NULL, model ${TEXT},
      status TEXT NOT NULL, result_json ${TEXT}, error ${TEXT}, ${WRITTEN}
    ) STRICT;`)
  for (const [table, columns] of Object.entries(LATER_COLUMNS)) addMissingColumns(db, table, columns)
}

/*
 * Opens the SQLite database of the cloud, on disk or in memory, with its tables in place. For a
 * file, the first opening may put a damaged one aside and begin an empty one, while a later
 * opening insists on the file that was there. Both ways go through the same table setup, whose
 * errors also decide whether a file counts as damaged.
 */
import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { keepOpen } from '@main/support/kept-database'
import {
  type OpenOptions,
  openDatabase,
  SQLITE_COMPANIONS,
  type SqliteDatabase,
  sqliteErrorKind,
} from '@main/support/sqlite'
import { lastingConnection } from './lasting-connection'

/** The works that machines share. What a request has changed is on disk before it is answered. */
export function openSyncDatabase(dataDir?: string): SqliteDatabase {
  // Without a directory the data lasts only as long as the connection, so neither reopening nor
  // replacing applies.
  if (!dataDir) return openTables(':memory:')
  const file = join(dataDir, 'cloud.db')
  // A disk that comes back must bring its database along, readable or not.
  const open = (isAgain: boolean) => (isAgain ? openTables(file, { fileMustExist: true }) : openOrReplace(file))
  return lastingConnection(keepOpen(file, open))
}

/** A damaged file is put aside: the studio starts with this cloud only, and its own books need nothing of it. */
function openOrReplace(file: string): SqliteDatabase {
  try {
    return openTables(file)
  } catch (error) {
    const kind = sqliteErrorKind(error)
    if (kind === 'full') throw new Error('磁盘可用空间不足，请先释放一些空间后重试', { cause: error })
    // Only damage moves the file. Any other error reaches the caller with the file still in its
    // place.
    if (kind !== 'damaged') throw error
    // The time is read once, so the database and its companions keep a common stem: at 5000,
    // cloud.db becomes cloud.db.damaged-5000 and a companion ending in -wal becomes
    // cloud.db.damaged-5000-wal.
    const aside = `${file}.damaged-${Date.now()}`
    // The database last: a log that stayed behind would be played into the new one.
    for (const ending of [...SQLITE_COMPANIONS, ''])
      if (existsSync(file + ending)) renameSync(file + ending, aside + ending)
    console.warn(
      `本地云的数据库已损坏，已另存为 ${aside}，并新建了一个。本机作品不受影响；团队云中的作品需要重新加入。`,
    )
    // This second attempt is outside the try, so its failure goes to the caller instead of
    // starting another replacement.
    return openTables(file)
  }
}

function openTables(file: string, options?: OpenOptions): SqliteDatabase {
  const db = openDatabase(file, options)
  try {
    // SQLite reads little or nothing of a file on opening it, so damage may first show here. The
    // handle is closed before the error goes on, because openOrReplace may then rename the file.
    createTables(db)
    return db
  } catch (error) {
    db.close()
    throw error
  }
}

/**
 * Runs at every opening. IF NOT EXISTS leaves a present table as it is, so a column added to the
 * text below doesn't reach a database that already has that table.
 */
function createTables(db: SqliteDatabase): void {
  db.pragma('journal_mode = WAL')
  // This setting belongs to the connection, not to the file, so each opening must repeat it. In
  // WAL mode, FULL syncs the log at every commit.
  db.pragma('synchronous = FULL')
  // The key of changes allows a record once per revision. That only one of its rows is the latest
  // is not enforced here: whoever inserts a row must clear the old flag.
  db.exec(`
    CREATE TABLE IF NOT EXISTS works (
      id TEXT PRIMARY KEY, local_project_id TEXT NOT NULL, owner_type TEXT NOT NULL, owner_id TEXT NOT NULL,
      publisher_user_id TEXT NOT NULL, last_pushed_by_id TEXT NOT NULL, title TEXT NOT NULL,
      project_kind TEXT NOT NULL, revision INTEGER NOT NULL, updated_at TEXT NOT NULL, deleted_at TEXT,
      UNIQUE (owner_type, owner_id, local_project_id)
    ) STRICT;

    -- Every accepted change, of which the latest of a record is its state.
    CREATE TABLE IF NOT EXISTS changes (
      work_id TEXT NOT NULL REFERENCES works (id), revision INTEGER NOT NULL, entity_type TEXT NOT NULL,
      entity_id TEXT NOT NULL, latest INTEGER NOT NULL, deleted INTEGER NOT NULL, payload_hash TEXT NOT NULL,
      updated_at TEXT NOT NULL, created_at TEXT NOT NULL, user_id TEXT NOT NULL, device_id TEXT NOT NULL,
      payload_json TEXT NOT NULL,
      PRIMARY KEY (work_id, entity_type, entity_id, revision)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS changes_revision ON changes (work_id, revision);

    -- The states of a team's work that its members can go back to after a deletion, however much they have done since.
    CREATE TABLE IF NOT EXISTS before_deletions (
      work_id TEXT NOT NULL, revision INTEGER NOT NULL, deleted_at TEXT NOT NULL,
      PRIMARY KEY (work_id, revision)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS operations (
      work_id TEXT NOT NULL, operation_id TEXT NOT NULL, revision INTEGER NOT NULL, answer_json TEXT NOT NULL,
      PRIMARY KEY (work_id, operation_id)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS starts (id TEXT PRIMARY KEY) STRICT;

    CREATE TABLE IF NOT EXISTS assets (
      work_id TEXT NOT NULL, asset_id TEXT NOT NULL, entity_id TEXT NOT NULL, kind TEXT NOT NULL,
      owner_id TEXT NOT NULL, local_path TEXT NOT NULL, sha256 TEXT NOT NULL, size INTEGER NOT NULL,
      mime TEXT NOT NULL, updated_at TEXT NOT NULL, deleted INTEGER NOT NULL, deleted_at TEXT NOT NULL DEFAULT '',
      PRIMARY KEY (work_id, asset_id)
    ) STRICT;
    CREATE INDEX IF NOT EXISTS assets_path ON assets (work_id, local_path);
    CREATE INDEX IF NOT EXISTS assets_entity ON assets (work_id, entity_id);

    CREATE TABLE IF NOT EXISTS members (
      team_id TEXT NOT NULL, user_id TEXT NOT NULL, role TEXT, disciplines_json TEXT NOT NULL,
      PRIMARY KEY (team_id, user_id)
    ) STRICT;

    CREATE TABLE IF NOT EXISTS comments (
      id TEXT PRIMARY KEY, work_id TEXT NOT NULL, revision_id TEXT NOT NULL, parent_id TEXT NOT NULL,
      target_type TEXT NOT NULL, target_id TEXT NOT NULL, anchor_json TEXT NOT NULL, body TEXT NOT NULL,
      status TEXT NOT NULL, author_user_id TEXT NOT NULL, author_name TEXT NOT NULL, created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    ) STRICT;
    CREATE INDEX IF NOT EXISTS comments_work ON comments (work_id, created_at)`)
}

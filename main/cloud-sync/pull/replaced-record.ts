import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { nameOfRecord, textsIn } from '@shared/changes/record-texts'
import type { ContestedField } from '@shared/changes/types'
import type { OverwrittenText } from '@shared/workspace/types'
import { recordWorkspaceSyncRunLog } from '../state/logs'

/** A record that was changed here and elsewhere, and the fields in which the cloud's value has replaced the local one. */
export interface ReplacedRecord {
  payload: unknown
  lost: readonly ContestedField[]
}

/** As much as one entry of the log holds, with the words around it. */
const PIECES = /[\s\S]{1,1800}/gu
const OWN = '本机原来的内容'
const NOT_TAKEN = '未采用的内容'
/** An entry with a text, or with the beginning of a long one. */
const TEXT_ENTRY = new RegExp(`。(?:${OWN}|${NOT_TAKEN})(?:（1/\\d+）)?：`)

/** False when there are no texts. */
function logPieces(
  db: SqliteDatabase,
  projectId: string,
  heading: string,
  texts: readonly string[],
  whose = OWN,
): boolean {
  const pieces = texts.join('\n').match(PIECES) ?? []
  const isLogged = statement(db, 'SELECT 1 FROM cloud_sync_run_log WHERE project_id = ? AND error = ?')
  // The newest entry is read first.
  for (const [index, piece] of [...pieces.entries()].reverse()) {
    const place = pieces.length > 1 ? `（${index + 1}/${pieces.length}）` : ''
    const error = `${heading}。${whose}${place}：${piece}`
    // A page tells of a text again when its publication was saved before it could save.
    if (!isLogged.get(projectId, error))
      recordWorkspaceSyncRunLog(db, { projectId, phase: '', status: 'conflict', error })
  }
  return pieces.length > 0
}

/** Keeps what was written in a record that is about to go. */
export const logTexts = (db: SqliteDatabase, projectId: string, heading: string, payload: unknown): boolean =>
  logPieces(db, projectId, heading, textsIn(payload))

/** What was written here and is gone from the record can be read in the sync log. False when there is nothing of that. */
export function logReplacedRecord(db: SqliteDatabase, projectId: string, { payload, lost }: ReplacedRecord): boolean {
  const shownName = nameOfRecord(payload) || '未命名'
  const stays = new Set(textsIn(payload))
  const texts = new Set(lost.flatMap(({ path, own }) => textsIn(own, path.at(-1))))
  const gone = [...texts].filter((text) => !stays.has(text))
  return logPieces(db, projectId, `“${shownName}”在两处都改过，已采用云端的版本`, gone)
}

export function logOverwrittenTexts(db: SqliteDatabase, overwritten: readonly OverwrittenText[]): void {
  for (const { projectId, name, text } of overwritten) {
    logPieces(db, projectId, `“${name || '未命名'}”在两处同时改过，已留下其中一份`, [text], NOT_TAKEN)
  }
}

/** How many texts that were replaced can still be read in the sync log. */
export function countLoggedTexts(db: SqliteDatabase, projectId: string): number {
  const sql = "SELECT error FROM cloud_sync_run_log WHERE project_id = ? AND status = 'conflict'"
  return statement(db, sql)
    .all(projectId)
    .filter(({ error }) => TEXT_ENTRY.test(cellText(error))).length
}

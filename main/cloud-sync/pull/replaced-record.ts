import type { SqliteDatabase } from '@main/support/sqlite'
import type { ContestedField } from '@shared/changes/types'
import { isRecord } from '@shared/values'
import { recordWorkspaceSyncRunLog } from '../state/logs'
import { nameOfRecord } from './news'

/** A record that was changed here and elsewhere, and the fields in which the cloud's value has replaced the local one. */
export interface ReplacedRecord {
  payload: unknown
  lost: readonly ContestedField[]
}

/** As much as one entry of the log holds, with the words around it. */
const PIECES = /[\s\S]{1,1800}/gu
/** Fields that nobody writes by hand. */
const MADE_BY_ITSELF = /^(?:id|key|avatar|.*(?:Ids?|Paths?|At|Hash|Images?))$/

function textsIn(value: unknown, field = ''): string[] {
  if (MADE_BY_ITSELF.test(field)) return []
  if (typeof value === 'string') return value.trim() ? [value.trim()] : []
  if (Array.isArray(value)) return value.flatMap((entry) => textsIn(entry, field))
  return isRecord(value) ? Object.entries(value).flatMap(([name, member]) => textsIn(member, name)) : []
}

/** False when there are no texts. */
function logPieces(db: SqliteDatabase, projectId: string, heading: string, texts: readonly string[]): boolean {
  const pieces = texts.join('\n').match(PIECES) ?? []
  // The newest entry is read first.
  for (const [index, piece] of [...pieces.entries()].reverse()) {
    const place = pieces.length > 1 ? `（${index + 1}/${pieces.length}）` : ''
    const error = `${heading}。本机原来的内容${place}：${piece}`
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

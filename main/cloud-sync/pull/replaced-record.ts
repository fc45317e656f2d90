import type { SqliteDatabase } from '@main/support/sqlite'
import { asRecord, isRecord, trimmedText } from '@shared/values'
import { recordWorkspaceSyncRunLog } from '../state/logs'

/** Of one record that was changed here and elsewhere. */
export interface ReplacedRecord {
  local: unknown
  remote: unknown
}

/** As much as one entry of the log holds, with the words around it. */
const PIECES = /[\s\S]{1,1800}/gu

/** What people write holds Chinese or blanks; ids, paths and times do not. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return /[\p{Script=Han}\s]/u.test(value.trim()) ? [value.trim()] : []
  return isRecord(value) || Array.isArray(value) ? Object.values(value).flatMap(textsIn) : []
}

/** The cloud's version takes the place of the local one. What only that held can be read in the sync log. */
export function logReplacedRecord(db: SqliteDatabase, projectId: string, { local, remote }: ReplacedRecord): void {
  const { name, title } = asRecord(local)
  const shownName = trimmedText(name, 60) || trimmedText(title, 60) || '未命名'
  const stays = new Set(textsIn(remote))
  for (const text of new Set(textsIn(local))) {
    if (stays.has(text)) continue
    const pieces = text.match(PIECES) ?? []
    // The newest entry is read first.
    for (const [index, piece] of [...pieces.entries()].reverse()) {
      const place = pieces.length > 1 ? `（${index + 1}/${pieces.length}）` : ''
      const error = `“${shownName}”在两处都改过，已采用云端的版本。本机原来的内容${place}：${piece}`
      recordWorkspaceSyncRunLog(db, { projectId, phase: '', status: 'conflict', error })
    }
  }
}

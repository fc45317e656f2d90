import type { SqliteDatabase } from '@main/support/sqlite'
import { aliasesInTags, tellingAliases } from '@shared/characters/aliases'
import type { AppearanceOwner } from '@shared/characters/name-index'
import { normalizeCharacterTags } from '@shared/characters/tags'
import { parseJson } from '@shared/values'
import { cellText } from './rows/codec'
import { statement } from './rows/statements'

/** A project's characters with the other names that tell whom one means. */
export function readCast(db: SqliteDatabase, projectId: string): AppearanceOwner[] {
  return statement(db, 'SELECT id, name, tags_json FROM characters WHERE project_id = ? ORDER BY rowid')
    .all(projectId)
    .map(({ id, name, tags_json }) => ({
      id: cellText(id),
      name: cellText(name),
      aliases: tellingAliases(aliasesInTags(normalizeCharacterTags(parseJson(tags_json)))),
    }))
}

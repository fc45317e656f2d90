// The state knows a character by the name on its card. A chapter may call it otherwise, and a card may come later.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { readCast } from '@main/workspace/cast'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { buildAssetNameIndex } from '@shared/episodes/name-index'
import { retellCharacters } from './characters'
import { renameInRelationships } from './relationships'
import { CHARACTERS, projectRows, RELATIONSHIPS } from './rows'

/** The name on the card of whom a name means. */
export function cardNames(db: SqliteDatabase, projectId: string) {
  const character = readCast(db, projectId)
  const names = new Map(character.map(({ id, name }) => [id, name]))
  const index = buildAssetNameIndex({ character, scene: [], prop: [] })
  return (told: string): string => {
    const [id = '', rival] = index.find('character', told)
    return (rival ? undefined : names.get(id)) || told
  }
}

const NAMES = `SELECT character_id AS name FROM ${CHARACTERS.name} WHERE project_id = :projectId
  UNION SELECT participant_a FROM ${RELATIONSHIPS.name} WHERE project_id = :projectId
  UNION SELECT participant_b FROM ${RELATIONSHIPS.name} WHERE project_id = :projectId
  EXCEPT SELECT name FROM characters WHERE project_id = :projectId`

/** Before the state is read or written: what was told of 黑衣人 is told of 周远 once his card knows that name. */
export function followNames(db: SqliteDatabase, projectId: string): void {
  const told = statement(db, NAMES).all({ projectId })
  if (told.length === 0) return
  const nameOf = cardNames(db, projectId)
  if (told.every(({ name }) => nameOf(cellText(name)) === name)) return
  inTransaction(db, () => {
    const rows = projectRows(db, projectId)
    retellCharacters(rows, { nameOf })
    renameInRelationships(rows, nameOf)
  })
}

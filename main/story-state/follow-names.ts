// The state knows a character by the name on its card. A chapter may call it otherwise, and a card may come later.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { readCast } from '@main/workspace/cast'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { buildAssetNameIndex } from '@shared/episodes/name-index'
import { toSimplified } from '@shared/text/script'
import { retellCharacters } from './characters'
import { renameInRelationships } from './relationships'
import { CHARACTERS, projectRows, RELATIONSHIPS } from './rows'

/** 沈砚（分身） may die and 沈砚（童年） be ill: neither says how 沈砚 is now. */
const ANOTHER_SELF =
  /[（(·•—–-].*(?:分身|心魔|幻[象影境觉]|镜[像中]|克隆|复制|冒牌|回忆|记忆中|梦[境中里]|[幼童]年|[幼儿少]时|小时候|年轻时|[\d一二三四五六七八九十几多百]年前|前世|上一世|未来|平行)/

/** The name on the card of whom a name means. */
export function cardNames(db: SqliteDatabase, projectId: string) {
  const character = readCast(db, projectId)
  const names = new Map(character.map(({ id, name }) => [id, name]))
  const index = buildAssetNameIndex({ character, scene: [], prop: [] })
  return (told: string): string => {
    if (ANOTHER_SELF.test(toSimplified(told))) return told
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

// The state knows a character by the name on its card. A chapter may call it otherwise, and a card may come later.
import { inTransaction, type SqliteDatabase } from '@main/support/sqlite'
import { readCast } from '@main/workspace/cast'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import { isFormOfAddress } from '@shared/characters/aliases'
import { withoutNote } from '@shared/characters/found-names'
import { buildAssetNameIndex } from '@shared/episodes/name-index'
import { toSimplified } from '@shared/text/script'
import { normalizeSearchValue } from '@shared/text/search'
import { retellCharacters } from './characters'
import type { Self } from './relationships'
import { CHARACTERS, projectRows } from './rows'

/** 沈砚（分身） may die and 沈砚（童年） be ill: neither says how 沈砚 is now. */
const ANOTHER_SELF =
  /[（(·•—–-].*(?:分身|心魔|幻[象影境觉]|原[主身]|替身(?!演员)|冒[名充]|假扮|傀儡|镜[像中]|克隆|复制|冒牌|回忆|记忆中|梦[境中里]|[幼童]年|[幼儿少]时|小时候|年轻时|[\d一二三四五六七八九十几多百]年前|前世|上一世|未来|平行)/

/** What stands beside a part of a name in a nickname: 小晚, 晚儿, 林总 and 青禾妹子. */
const BESIDE_NAME = /^(?:[老小阿大]?(?:[儿子哥姐妹弟叔姨爷婶嫂伯兄嬷宝娃丫妞总工队局处导]|丫头|妹子|宝[贝宝])?|同志)$/

/**
 * How people call somebody, and no second identity: 小晚 and 林姑娘 for 林晚, 豆豆 for anybody. One may share a
 * character with the name, as 晚风 does.
 */
function isEverydayName(alias: string, names: readonly string[]): boolean {
  if (names.includes(alias) || /^(.)\1$/u.test(alias)) return true
  return names.some((name) => {
    const rest = [...alias].filter((character) => !name.includes(character)).join('')
    return rest !== alias && (BESIDE_NAME.test(rest) || isFormOfAddress(rest))
  })
}

const NOTED = `SELECT character_id AS name, chapter_index FROM ${CHARACTERS.name}
  WHERE project_id = ? AND (character_id LIKE '%）' OR character_id LIKE '%)')`

/**
 * Whom the names mean that chapters use. A name with a note means the one without it, unless a chapter tells of both:
 * 苏婉（原主） who dies there is not the 苏婉 who lives. `listed` are the characters of a reading that is to be laid in.
 */
export function createNameReader(db: SqliteDatabase, projectId: string, listed: readonly string[] = []) {
  const character = readCast(db, projectId)
  const cards = new Map(character.map((card) => [card.id, card]))
  const index = buildAssetNameIndex({ character, scene: [], prop: [] })

  function cardOf(told: string) {
    const [id = '', rival] = index.find('character', told)
    return rival ? undefined : cards.get(id)
  }

  const rows = projectRows(db, projectId)
  /** 林晚 of 林晚（重伤）, whose card may be called 林晚（女主）. */
  function namesWithoutNote(told: string): string[] {
    const bare = withoutNote(told)
    const onCard = cardOf(bare)?.name ?? bare
    return bare === told ? [] : [bare, onCard].filter((name) => name !== told && withoutNote(name) === bare)
  }
  const apart = new Set([
    ...listed.filter((told) => namesWithoutNote(told).some((name) => listed.includes(name))),
    ...statement(db, NOTED)
      .all(projectId)
      .filter(({ name, chapter_index }) =>
        namesWithoutNote(cellText(name)).some((character_id) => rows.find(CHARACTERS, { character_id, chapter_index })),
      )
      .map(({ name }) => cellText(name)),
  ])

  const meant = (told: string) => (apart.has(told) || ANOTHER_SELF.test(toSimplified(told)) ? undefined : cardOf(told))
  return {
    /** The name on the card. */
    personOf: (told: string): string => meant(told)?.name ?? told,
    selfOf(told: string): Self {
      const card = meant(told)
      if (!card) return { name: told, person: told }
      const key = normalizeSearchValue(withoutNote(told))
      const alias = card.aliases.find((name) => normalizeSearchValue(name) === key)
      const isOwn = !alias || isEverydayName(alias, [card.name, ...card.formerNames].map(withoutNote))
      return { name: isOwn ? card.name : alias, person: card.name }
    },
  }
}

const NAMES = `SELECT character_id AS name FROM ${CHARACTERS.name} WHERE project_id = :projectId
  EXCEPT SELECT name FROM characters WHERE project_id = :projectId`

/** Before the state is read or written: what was told of 黑衣人 is told of 周远 once his card knows that name. */
export function followNames(db: SqliteDatabase, projectId: string): void {
  const told = statement(db, NAMES).all({ projectId })
  if (told.length === 0) return
  const { personOf } = createNameReader(db, projectId)
  if (told.every(({ name }) => personOf(cellText(name)) === name)) return
  inTransaction(db, () => retellCharacters(projectRows(db, projectId), { nameOf: personOf }))
}

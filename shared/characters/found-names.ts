// Names with a note, such as 林晚（女主）. Models write them, and so do authors.
import { unquotedName } from '@shared/assets/candidate-name'
import { isFormOfAddress } from './aliases'
import { isGenericPersonName } from './asset-kind'

interface Found {
  name: string
  aliases: string[]
}

const NOTE = /^(.*\S)\s*[（(]([^（()）]+)[)）]$/
/** 店小二（甲） is one of several, and 护卫（群） are many. */
const BELONGS_TO_NAME = /^(?:群|[甲乙丙丁戊己庚辛壬癸一二三四五六七八九十\d]+)$/

export function withoutNote(name: string): string {
  const [, bare = name, note = ''] = NOTE.exec(name) ?? []
  return BELONGS_TO_NAME.test(note.trim()) ? name : bare
}

/** Those that only a note tells from another, such as 沈舟（少年） and 沈舟（老年）. */
export const toldApartByNotes = (names: readonly string[]): string[] =>
  names.filter((name) => names.some((other) => other !== name && withoutNote(other) === withoutNote(name)))

/** 掌柜 and 母亲: every inn and everybody has one. */
export const isBorneByMany = (name: string): boolean => isFormOfAddress(name) || isGenericPersonName(name)

/** 师父（林晚的） keeps its note: a later chunk may have 师父（周渡的）. */
function withoutIdleNote(name: string): string {
  const bare = withoutNote(name)
  return isBorneByMany(bare) ? name : bare
}

/**
 * 林晚（女主） and 周叔/周老大 would pass for somebody else than 林晚 and 周叔. A note stays where it tells two of the same
 * answer apart, and in `settled` names.
 */
export function withPlainNames<Row extends Found>(
  found: readonly Row[],
  settled: ReadonlySet<string> = new Set(),
): Row[] {
  const namesIn = (name: string) => unquotedName(name.trim()).match(/[^/／\s](?:[^/／]*[^/／\s])?/g) ?? []
  const split = found.map(({ name }) => namesIn(name))
  const plain = split.map(([name = '']) => (settled.has(name) ? name : withoutIdleNote(name)))
  const isShared = (name: string) => plain.indexOf(name) !== plain.lastIndexOf(name)
  return found.map((row, at) => {
    const [given = '', ...others] = split[at] ?? []
    const name = plain[at] && !isShared(plain[at]) ? plain[at] : given
    return { ...row, name, aliases: [...new Set([...row.aliases, ...others])].filter((alias) => alias !== name) }
  })
}

/** Whose look it is. `names` are those of the same answer, and settled ones. */
export function plainOwner(characterName: string, names: ReadonlySet<string>): string {
  const name = unquotedName(characterName.trim())
  return names.has(name) ? name : withoutIdleNote(name)
}

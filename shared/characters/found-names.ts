// Names as models write them down from a text.
import { unquotedName } from '@shared/assets/candidate-name'

interface Found {
  name: string
  aliases: string[]
}

const NOTE = /^([^（(]+?)\s*[（(]([^（()）]+)[)）]$/
/** 店小二（甲） is one of several, and 护卫（群） are many. */
const BELONGS_TO_NAME = /^(?:群|[甲乙丙丁戊己庚辛壬癸一二三四五六七八九十\d]+)$/

export function withoutNote(name: string): string {
  const [, bare = name, note = ''] = NOTE.exec(name) ?? []
  return BELONGS_TO_NAME.test(note.trim()) ? name : bare
}

/**
 * 林晚（女主） and 周叔/周老大 would pass for somebody else than 林晚 and 周叔. A note stays where it tells two of the same
 * answer apart.
 */
export function withPlainNames<Row extends Found>(found: readonly Row[]): Row[] {
  const split = found.map(({ name }) => unquotedName(name.trim()).split(/\s*[/／]\s*/).filter(Boolean))
  const plain = split.map(([name = '']) => withoutNote(name))
  const isShared = (name: string) => plain.indexOf(name) !== plain.lastIndexOf(name)
  return found.map((row, at) => {
    const [given = '', ...others] = split[at] ?? []
    const name = plain[at] && !isShared(plain[at]) ? plain[at] : given
    return { ...row, name, aliases: [...new Set([...row.aliases, ...others])].filter((alias) => alias !== name) }
  })
}

/** Whose look it is. `names` are those of the same answer. */
export function plainOwner(characterName: string, names: ReadonlySet<string>): string {
  const name = unquotedName(characterName.trim())
  return names.has(name) ? name : withoutNote(name)
}

// Which records of a project somebody means by a name or title.
import { isFormOfAddress } from '@shared/characters/aliases'
import { withoutNote } from '@shared/characters/found-names'
import { buildAssetNameIndex } from '@shared/episodes/name-index'
import { toSimplified } from '@shared/text/script'
import { extractNumberedUnit } from '@shared/text/unit-numbers'
import { readUnitTitle } from '@shared/text/unit-titles'
import { extractEpisodeKey } from './episode-key'

interface Titled {
  title: string
}

export interface Named extends Titled {
  /** Only people have them. */
  aliases?: readonly string[]
}

export const comparableName = (name: string) => toSimplified(name.trim().toLowerCase())

/**
 * All namesakes. Never by a part of the name: 林晚 must not overwrite 林晚的母亲. An alias or a given name leads to its only
 * bearer, and so does 林晚 to 林晚（女主）.
 */
export function findNamed<Entry extends Named>(entries: readonly Entry[], name: string): Entry[] {
  const exact = entries.filter(({ title }) => title.trim() === name)
  if (exact.length > 0) return exact
  const assets = entries.map(({ title, aliases }, at) => ({
    id: String(at),
    name: title.trim(),
    aliases: aliases && [withoutNote(title.trim()), ...aliases],
  }))
  const isCast = entries.some(({ aliases }) => aliases)
  const groups = { character: isCast ? assets : [], scene: isCast ? [] : assets, prop: [] }
  const ids = buildAssetNameIndex(groups).find(isCast ? 'character' : 'scene', name)
  // 沈舟（老年） is somebody else than 沈舟（少年）.
  const isNoted = withoutNote(name) !== name
  const isOther = (title: string) => isNoted && withoutNote(title.trim()) !== title.trim()
  const found = entries.filter(({ title }, at) => ids.has(String(at)) && !isOther(title))
  const called = [name, withoutNote(name)].map(comparableName)
  const areNamesakes = found.every(({ title }) => called.includes(comparableName(title)))
  return areNamesakes || (found.length === 1 && !isFormOfAddress(name)) ? found : []
}

/** The first item of that title, or of that episode. A chapter's number names it where no other has the same. */
export function findOutlineByTitle<Item extends Titled>(items: readonly Item[], title: string): Item | undefined {
  const keyOf = (text: string) => toSimplified(extractEpisodeKey(text))
  const key = keyOf(title)
  const titled =
    items.find((item) => item.title.trim() === title.trim()) ?? items.find((item) => keyOf(item.title) === key)
  const { unit, last, rest } = readUnitTitle(title) ?? {}
  if (titled || unit !== '章' || last || rest?.trim()) return titled
  const [only, ...others] = items.filter(
    (item) => extractNumberedUnit(item.title, '章') === extractNumberedUnit(title, '章'),
  )
  return others.length === 0 ? only : undefined
}

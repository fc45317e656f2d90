// Who is named in a text, for what a prompt tells and a search shows: somebody too many costs nothing there.
import { shortNamesOf } from '@shared/characters/short-names'
import { normalizeSearchValue } from '@shared/text/search'
import { buildAssetNameIndex, episodeAssetGroups, episodeAssetNames } from './name-index'
import type { EpisodeAssets } from './types'

type Cast = EpisodeAssets['characters']

/** By id, and as often as named. */
export function createPeopleReader(cast: Cast): (text: string) => string[] {
  const { scan } = buildAssetNameIndex(episodeAssetGroups({ characters: cast, scenes: [] }))
  return (text) => scan(text, { withShortNames: true }).flatMap(({ ids }) => [...ids])
}

/** All their names, as `normalizeSearchValue` gives them: whoever looks for 顾长歌 also wants what is told of 长歌. */
export function namesOfPeopleIn(text: string, cast: Cast): string[] {
  const groups = episodeAssetGroups({ characters: cast, scenes: [] })
  const { find, scan } = buildAssetNameIndex(groups)
  const named = new Set(scan(text, { withShortNames: true }).flatMap(({ ids }) => [...ids]))
  const names = groups.character
    .filter(({ id }) => named.has(id))
    .flatMap((person) => [
      ...episodeAssetNames(person),
      ...shortNamesOf(person.name).filter((short) => find('character', short).has(person.id)),
    ])
  return [...new Set(names.map(normalizeSearchValue))].filter(({ length }) => length > 1)
}

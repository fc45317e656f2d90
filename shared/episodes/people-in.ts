// Who is named in a text, for what a prompt tells and a search shows: somebody too many costs nothing there.
import { givenNameOf } from '@shared/characters/given-name'
import { buildAssetNameIndex, episodeAssetGroups, episodeAssetNames, normalizeSearchValue } from './name-index'
import type { EpisodeAssets } from './types'

type Cast = EpisodeAssets['characters']

/** By id, and as often as named. */
export function createPeopleReader(cast: Cast): (text: string) => string[] {
  const { scan } = buildAssetNameIndex(episodeAssetGroups({ characters: cast, scenes: [] }))
  return (text) => scan(text, { withGivenNames: true }).flatMap(({ ids }) => [...ids])
}

/** All their names, as `normalizeSearchValue` gives them: whoever looks for 顾长歌 also wants what is told of 长歌. */
export function namesOfPeopleIn(text: string, cast: Cast): string[] {
  const groups = episodeAssetGroups({ characters: cast, scenes: [] })
  const { find, scan } = buildAssetNameIndex(groups)
  const named = new Set(scan(text, { withGivenNames: true }).flatMap(({ ids }) => [...ids]))
  const names = groups.character
    .filter(({ id }) => named.has(id))
    .flatMap((person) => {
      const given = givenNameOf(person.name)
      return [...episodeAssetNames(person), ...(given && find('character', given).has(person.id) ? [given] : [])]
    })
  return [...new Set(names.map(normalizeSearchValue))].filter(({ length }) => length > 1)
}

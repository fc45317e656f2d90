import { withoutNote } from '@shared/characters/found-names'
import { buildAssetNameIndex, episodeAssetGroups } from './name-index'
import type { EpisodeAssets } from './types'

type Cast = EpisodeAssets['characters']

/**
 * Who is named in a text, by id and as often as named. Given names count: this is for what a prompt tells and what a
 * search shows, where somebody too many costs nothing.
 */
export function createPeopleReader(cast: Cast): (text: string) => string[] {
  const groups = episodeAssetGroups({ characters: cast, scenes: [] })
  const { scan } = buildAssetNameIndex(groups)
  return (text) => scan(text, { withGivenNames: true }).flatMap(({ ids }) => [...ids])
}

/** The same by the names on their cards, each once: what is searched for 顾长歌 finds texts that call him 长歌. */
export function createFullNameReader(cast: Cast): (text: string) => string[] {
  const read = createPeopleReader(cast)
  const names = new Map(cast.map(({ id, name }) => [id, withoutNote(name.trim())]))
  return (text) => [...new Set(read(text))].flatMap((id) => names.get(id) ?? [])
}

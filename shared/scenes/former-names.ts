// The text and the storyboards go on calling a place by the name that it had before its author renamed it.
import type { Renamable } from '@shared/characters/former-names'
import { toSimplified } from '@shared/text/script'
import { uniqueBy } from '@shared/values'
import { normalizeSceneIdentityText } from './identity'
import type { SceneAssetState } from './types'

interface Place extends Renamable {
  id: string
  aliases?: readonly string[]
  assetState?: Pick<SceneAssetState, 'isBaseState' | 'baseSceneId' | 'stateLabel'>
}

/** Until the author has named it. Storyboards write the same where a scene begins. */
export const NEW_SCENE_NAME = '新场景'

const MAX_FORMER_NAMES = 12

const keyOf = (name: string) => toSimplified(normalizeSceneIdentityText(name))

/** The record that replaces another one remembers what that was called. A single character stands in too many words. */
export function rememberingName<T extends Renamable>(held: Renamable, next: T): T {
  const borne = [...(next.formerNames ?? []), ...(held.formerNames ?? []), held.name]
  const meaningless = [NEW_SCENE_NAME, next.name].map(keyOf)
  const former = uniqueBy(borne, keyOf).filter((name) => keyOf(name).length > 1 && !meaningless.includes(keyOf(name)))
  return former.length > 0 || next.formerNames ? { ...next, formerNames: former.slice(-MAX_FORMER_NAMES) } : next
}

/** The text goes on telling of a place in the family where it was found, until the author puts it back there. */
export function rememberingFamily<T extends { formerFamilies?: string[] }>(
  place: T,
  found: string,
  family?: Renamable,
): T {
  const present = [family?.name ?? '', ...(family?.formerNames ?? [])].map(keyOf)
  const passed = uniqueBy([...(place.formerFamilies ?? []), found], keyOf)
  const back = passed.findIndex((name) => present.includes(keyOf(name)))
  const formerFamilies = back < 0 ? passed : passed.slice(0, back)
  return formerFamilies.length > 0 || place.formerFamilies ? { ...place, formerFamilies } : place
}

/** Each with the earlier names that still lead to it: one that another place bears by now means that place. */
export function withFormerNames<T extends Renamable & { aliases?: readonly string[] }>(places: readonly T[]) {
  const borne = new Set(places.map(({ name }) => keyOf(name)))
  return places.map((place) => {
    const former = (place.formerNames ?? []).filter((name) => !borne.has(keyOf(name)))
    return { ...place, aliases: [...(place.aliases ?? []), ...former] }
  })
}

/** As texts call them: 雨夜 of a room that is now called 沈家客厅 is also 沈家客厅-雨夜. */
export function withNamesInTexts<T extends Place>(places: readonly T[]) {
  const names = new Map(places.map(({ id, name }) => [id, name]))
  return withFormerNames(places).map((place) => {
    const { isBaseState = true, baseSceneId = '', stateLabel = '' } = place.assetState ?? {}
    const base = isBaseState ? undefined : names.get(baseSceneId)
    return base && stateLabel ? { ...place, aliases: [...place.aliases, `${base}-${stateLabel}`] } : place
  })
}

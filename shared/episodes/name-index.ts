// Whom and what a text means. All who look for people, places and props by their names ask here.
import type { Renamed } from '@shared/chapters/source-mark'
import { aliasesOfCast, type Renamable, tellingFormerNames } from '@shared/characters/former-names'
import { withoutNote } from '@shared/characters/found-names'
import { foreignPartsOf, givenNameOf, shortNamesOf } from '@shared/characters/short-names'
import { ASSET_ENTITY_TYPES } from '@shared/images/types'
import type { PropItemRecord } from '@shared/props/types'
import { withFormerNames, withNamesInTexts } from '@shared/scenes/former-names'
import { normalizeSearchValue } from '@shared/text/search'
import { isWord } from '@shared/text/words'
import { cachedFor } from '@shared/values'
import { createNameScanner, type ScannedName, type ScanOptions } from './name-scan'
import type { AssetKind, EpisodeAssets, NamedAsset, NamedLook } from './types'

export const assetKinds: readonly AssetKind[] = ASSET_ENTITY_TYPES

export type EpisodeAssetGroups = Record<AssetKind, readonly NamedAsset[]>

/** Several assets where the name fits them all. */
interface MeantAssets {
  ids: ReadonlySet<string>
  /** 婚纱 of 林晚（婚纱）, where she has such a look, and 鬼医 of the 鬼医 who is somebody in disguise. */
  look?: NamedLook
}

export interface AssetNameIndex {
  /**
   * Whom a name means that stands alone: in a field, before a speech, in a proposal. Those who bear it come first, then
   * those who are also called so, then the only one whom it names for short. A look or a state may stand behind it.
   */
  meant(kind: AssetKind, name: string): MeantAssets
  find(kind: AssetKind, name: string): ReadonlySet<string>
  /** Whether somebody is called just so, with all signs in his name. */
  isPerson(name: string): boolean
  /** Who stands in running text, in order and as often as named. A single character hardly ever counts. */
  scan(text: string, options?: ScanOptions): ScannedName[]
}

type IdsByName = Map<string, Set<string>>

/** 林晚-婚纱 and 林晚：婚纱, but also 艾米·约翰逊. */
const STATE_BEHIND_MARK = /^(.+?)\s*[·•・—–：:-]+\s*(.+)$/
const NUMBER_AT_END = /[\d〇零一二三四五六七八九十百]$/

/** Scripts set 林　晚 apart to align it, and a # before #9527 passes for that of a heading. */
const atHeadOfLine = (name: string) => normalizeSearchValue(name).replace(/^#+|\s/g, '')

/** 客厅（雨夜）, 客厅·雨夜 and 客厅-雨夜 are one name. Somebody may be called ？？？. */
function withoutMarks(name: string): string {
  const key = normalizeSearchValue(name)
  return key.replace(/[\p{P}\p{S}\s]/gu, '') || key
}

export function episodeAssetNames(asset: NamedAsset): string[] {
  return [asset.name, ...(asset.aliases ?? [])]
}

export function episodeAssetGroups({ characters, scenes, props = [] }: EpisodeAssets): EpisodeAssetGroups {
  const called = aliasesOfCast(characters)
  const cast = characters.map(({ id, name, aliases = [], looks, appearanceVariants }, at) => ({
    id,
    name,
    aliases: [...aliases, ...(called[at] ?? [])],
    looks: looks ?? appearanceVariants,
  }))
  return { character: cast, scene: withNamesInTexts(scenes), prop: props }
}

interface Nameable {
  characters: readonly Renamable[]
  sceneFamilies?: readonly Renamable[]
  sceneLocations: readonly Renamable[]
  propItems: readonly Pick<PropItemRecord, 'name' | 'aliases'>[]
}

/** Asked with each key that is typed, which leaves the lists of cards as they are. */
let latest: { lists: readonly unknown[]; renamed: Renamed } | undefined

/** What the author calls otherwise by now, for whoever compares an earlier text with the present one. */
export function renamedIn(cards: Nameable): Renamed {
  const lists = [cards.characters, cards.sceneFamilies, cards.sceneLocations, cards.propItems]
  if (!latest || lists.some((list, at) => list !== latest?.lists[at])) latest = { lists, renamed: readRenamed(cards) }
  return latest.renamed
}

/** Whoever calls 楚云深 now 楚惊澜 has 惊澜 where 云深 stood, unless another one is called 云深. */
export const renamedCast = cachedFor((characters: readonly Renamable[]): Renamed => {
  const formerNamesOf = tellingFormerNames(characters)
  const borne = new Set(characters.map(({ name }) => givenNameOf(name)))
  const people = characters.flatMap((one) => {
    const [name, ...former] = [withoutNote(one.name.trim()), ...formerNamesOf(one)] as const
    const given = former.map(givenNameOf).filter((short) => short && !borne.has(short))
    return [[name, ...former] as const, [givenNameOf(name), ...given] as const]
  })
  return people.filter(([name, former]) => name && former)
})

/** For a text that nobody compares: 长安城 stays there when 陆长安 is called otherwise, and 林晚晴 when 林晚 is. */
export const surelyRenamed = cachedFor((characters: readonly Renamable[]): Renamed => {
  const whole = new Set(characters.flatMap(({ formerNames = [] }) => formerNames))
  const isSure = (former: string) => whole.has(former) || !isWord(former)
  const renamed = renamedCast(characters).map(([name, ...former]) => [name, ...former.filter(isSure)] as const)
  return renamed.concat(characters.map(({ name }) => [withoutNote(name.trim())]))
})

function readRenamed({ characters, sceneFamilies = [], sceneLocations, propItems }: Nameable): Renamed {
  const places = [...withFormerNames(sceneFamilies), ...withFormerNames(sceneLocations)]
  const others = [...places, ...propItems].map(({ name, aliases }) => [name, ...aliases] as const)
  return [...renamedCast(characters), ...others.filter(({ length }) => length > 1)]
}

function idsByName(
  assets: readonly NamedAsset[],
  namesOf: (asset: NamedAsset) => readonly string[],
  keyOf: (name: string) => string,
): IdsByName {
  const named: IdsByName = new Map()
  for (const asset of assets) {
    for (const key of namesOf(asset).map(keyOf).filter(Boolean)) {
      named.set(key, (named.get(key) ?? new Set()).add(asset.id))
    }
  }
  return named
}

/** Each name with those who have the best claim to it. */
function namesOfKind(kind: AssetKind, assets: readonly NamedAsset[], keyOf: (name: string) => string) {
  const known = new Map([
    ...idsByName(assets, ({ aliases = [] }) => aliases, keyOf),
    ...idsByName(assets, ({ name }) => [name], keyOf),
  ])
  const people = kind === 'character' ? assets : []
  const shortOf = ({ name, aliases = [] }: NamedAsset) => [...shortNamesOf(name), ...aliases.flatMap(foreignPartsOf)]
  const short = [...idsByName(people, shortOf, keyOf)]
  return { known, short: new Map(short.filter(([name, { size }]) => size === 1 && !known.has(name))) }
}

/** Its name, or the only one that says as much: 红衣 of 湿发，红衣, but not 八岁 of 十八岁. */
function lookNamed(looks: readonly NamedLook[], note: string): NamedLook | undefined {
  const wanted = withoutMarks(note)
  const tells = (text: string, part: string) => {
    const at = part.length > 1 ? text.indexOf(part) : -1
    return at >= 0 && !NUMBER_AT_END.test(text.slice(0, at))
  }
  const names = looks.map((look) => ({ look, name: withoutMarks(look.name) }))
  const similar = names.filter(({ name }) => tells(wanted, name) || tells(name, wanted))
  return (names.find(({ name }) => name === wanted) ?? (similar.length === 1 ? similar[0] : undefined))?.look
}

function finderOf(kind: AssetKind, assets: readonly NamedAsset[]) {
  const written = idsByName(assets, ({ name }) => [name], normalizeSearchValue)
  const { known, short } = namesOfKind(kind, assets, withoutMarks)
  const byId = new Map(assets.map((asset) => [asset.id, asset]))

  function inLook(name: string, note: string): MeantAssets {
    const { ids } = meant(name)
    const [id = '', rival] = ids
    const look = rival ? undefined : lookNamed(byId.get(id)?.looks ?? [], note)
    return { ids, ...(look && { look }) }
  }

  /** The look that is called like another name of its bearer, to the word. */
  function lookCalled(key: string, ids: ReadonlySet<string>): NamedLook | undefined {
    const [id = '', rival] = ids
    const { name = '', looks = [] } = (rival ? undefined : byId.get(id)) ?? {}
    return key === withoutMarks(name) ? undefined : looks.find((look) => withoutMarks(look.name) === key)
  }

  function meant(name: string): MeantAssets {
    const key = withoutMarks(name)
    const ids = written.get(normalizeSearchValue(name)) ?? known.get(key) ?? short.get(key)
    if (ids) {
      const look = lookCalled(key, ids)
      return { ids, ...(look && { look }) }
    }
    const noted = name.trim()
    const bare = withoutNote(noted)
    if (bare !== noted) return { ...meant(bare), ...inLook(bare, noted.slice(bare.length)) }
    const [, before, state = ''] = STATE_BEHIND_MARK.exec(noted) ?? []
    const found = before ? inLook(before, state) : undefined
    return found?.look ? found : { ids: new Set() }
  }
  return meant
}

export function buildAssetNameIndex(groups: EpisodeAssetGroups): AssetNameIndex {
  const finders = {
    character: finderOf('character', groups.character),
    scene: finderOf('scene', groups.scene),
    prop: finderOf('prop', groups.prop),
  }
  const meant = (kind: AssetKind, name: string) => finders[kind](name)
  const called = new Set(groups.character.flatMap(episodeAssetNames).map(atHeadOfLine).filter(Boolean))

  let scan: ReturnType<typeof createNameScanner> | undefined
  function createScan() {
    const people = namesOfKind('character', groups.character, normalizeSearchValue).known
    const given = new Set(groups.character.map(({ name }) => normalizeSearchValue(givenNameOf(name))))
    return createNameScanner(
      assetKinds.flatMap((kind) => {
        const { known, short } = namesOfKind(kind, groups[kind], normalizeSearchValue)
        // In running text such a name means the person.
        const isShadowed = (name: string) => kind === 'scene' && people.has(name)
        const entries = (names: ReadonlyMap<string, ReadonlySet<string>>, isShort: boolean): ScannedName[] =>
          [...names].map(([name, ids]) => {
            return { kind, ids, name, isShort: isShort || name.length === 1, mayBeWord: isShort && given.has(name) }
          })
        return [...entries(known, false), ...entries(short, true)].filter(({ name }) => !isShadowed(name))
      }),
    )
  }

  return {
    meant,
    find: (kind, name) => meant(kind, name).ids,
    isPerson: (name) => called.has(atHeadOfLine(name)),
    scan: (text, options) => (scan ??= createScan())(normalizeSearchValue(text), options),
  }
}

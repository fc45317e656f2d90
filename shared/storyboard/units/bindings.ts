// Which asset image a production unit should be generated with.
import { withoutNote } from '@shared/characters/found-names'
import { assetKinds, buildAssetNameIndex, episodeAssetNames } from '@shared/episodes/name-index'
import { isLikeWord, type ScanOptions } from '@shared/episodes/name-scan'
import type { AssetKind, NamedAsset, NamedLook } from '@shared/episodes/types'
import { anyOf, normalizeSearchValue } from '@shared/text/search'
import { groupBy, uniqueBy } from '@shared/values'
import { facilityUseOf } from '@shared/visual-style/facility-use'
import { clothesIn, isDressedOtherwise } from '../clothes'
import { TRANSITION } from '../segments'
import { castLists, explicitNames, mentionKey, mentionOf, readRoleCodes, roleCodeOf } from './mentions'
import { bracketLines } from './readers'
import { speakersIn, withoutSpeech } from './speech'
import type { ScriptSplitAssetMention, ScriptSplitProductionUnit } from './types'

interface BindableLook extends NamedLook {
  isBaseAppearance?: boolean
  imageUrl?: string
  description?: string
}

export interface BindableAsset extends NamedAsset {
  kind: AssetKind
  imageUrl?: string
  appearance?: string
  looks?: readonly BindableLook[]
}

/** What is absent is empty text. */
export interface ScriptSplitAssetCandidate {
  assetId: string
  assetKind: AssetKind
  assetName: string
  appearanceId: string
  appearanceName: string
  imageUrl: string
}

export interface ScriptSplitAssetBinding
  extends ScriptSplitAssetCandidate,
    Pick<ScriptSplitAssetMention, 'evidence' | 'confidence'> {
  bindingId: string
  mentionName: string
  status: 'suggested'
}

export interface ScriptSplitUnresolvedAssetMention extends Pick<ScriptSplitAssetMention, 'evidence' | 'kind'> {
  mentionName: string
  reason: 'not-found' | 'ambiguous' | 'missing-image'
  candidateAssetIds: string[]
}

interface AssetBindingSuggestions {
  suggestedAssetBindings: ScriptSplitAssetBinding[]
  /** Each asset is bound once. Where 林晚 meets 林晚（八岁）, the girl stands here. */
  otherSelves: ScriptSplitAssetBinding[]
  /** Also of somebody who is bound in his usual look, as there is no picture of the named one. */
  unresolvedAssetMentions: ScriptSplitUnresolvedAssetMention[]
}

type BindableUnit = Pick<ScriptSplitProductionUnit, 'id' | 'rawBlock' | 'assetMentions'>

interface AssetName {
  asset: BindableAsset
  rawName: string
  searched: string
}

/** Without a picture of the named look the character appears as usual. */
const shownLook = ({ looks = [] }: BindableAsset, named?: NamedLook): BindableLook | undefined =>
  looks.find((look) => look.id === named?.id && look.imageUrl) ??
  looks.find((look) => look.isBaseAppearance) ??
  looks.find((look) => look.imageUrl)

/** Whether somebody is to appear in a look of which there is no picture: 苏锦（绛红宫装）, whose card has a grey robe. */
function lacksNamedLook(asset: BindableAsset, mentionName: string, named?: NamedLook): boolean {
  const shown = shownLook(asset, named)
  if (asset.kind !== 'character' || named) return named !== undefined && shown?.id !== named.id
  const clothes = clothesIn(mentionName.trim().slice(withoutNote(mentionName.trim()).length))
  const look = [shown?.name, shown?.description ?? asset.appearance].join('，')
  return clothes.some((one) => isDressedOtherwise(look, one))
}

function assetCandidate(asset: BindableAsset, named?: NamedLook) {
  const { id, kind, name, imageUrl } = asset
  const appearance = shownLook(asset, named)
  return {
    assetId: id,
    assetKind: kind,
    assetName: name,
    appearanceId: appearance?.id ?? '',
    appearanceName: appearance?.name ?? '',
    imageUrl: appearance?.imageUrl || imageUrl || '',
  } satisfies ScriptSplitAssetCandidate
}

type AssetNames = ReturnType<typeof createAssetNames>

function createAssetNames(assets: readonly BindableAsset[]) {
  const ofKind = (wanted: AssetKind) => assets.filter(({ kind }) => kind === wanted)
  const index = buildAssetNameIndex({ character: ofKind('character'), scene: ofKind('scene'), prop: ofKind('prop') })
  const byId = new Map(assets.map((asset) => [asset.id, asset]))
  const rawNames = new Map(
    assets.flatMap((asset) =>
      episodeAssetNames(asset).map((name) => [`${asset.id} ${normalizeSearchValue(name)}`, name] as const),
    ),
  )
  const people = ofKind('character').flatMap(episodeAssetNames)

  return {
    /** A name that only stands inside a longer one is not found. */
    namesIn(text: string, options?: ScanOptions): AssetName[] {
      const found = index.scan(text, { longestAmong: 'all kinds', ...options }).flatMap(({ ids, name: searched }) =>
        [...ids].flatMap((id) => {
          const [asset, rawName] = [byId.get(id), rawNames.get(`${id} ${searched}`)]
          return asset && rawName ? { asset, rawName, searched } : []
        }),
      )
      return uniqueBy(found, ({ asset, searched }) => `${asset.id} ${searched}`)
    },
    /** Names that are found in any text: 晚, and 小雨 in 窗外下着小雨. */
    peopleCalledLikeWords: people.filter(isLikeWord),
    meant(name: string, kinds: readonly AssetKind[]) {
      const found = kinds.map((kind) => index.meant(kind, name))
      const matches = found.flatMap(({ ids }) => [...ids].flatMap((id) => byId.get(id) ?? []))
      return { matches: uniqueBy(matches, ({ id }) => id), look: found.find(({ look }) => look)?.look }
    },
  }
}

/**
 * A segment's text; without what somebody says and what happens around it, where it has fields for whom and what it shows.
 */
function shownText({ rawBlock, assetMentions }: BindableUnit, names: AssetNames): string {
  const hasFields = declaredIn(assetMentions).some(({ kind }) => kind !== 'prop')
  const text = hasFields ? rawBlock.replace(TRANSITION, '') : rawBlock
  const people = names.namesIn(text).filter(({ asset }) => asset.kind === 'character')
  const cast = assetMentions.filter(({ kind }) => kind === 'character')
  const speakers = [...[...people, ...cast].map(({ rawName }) => rawName), ...names.peopleCalledLikeWords]
  const present = text.replace(new RegExp(`没有(?:${anyOf(speakers)})`, 'g'), '')
  return hasFields ? withoutSpeech(present, speakers) : present
}

/** A field can write its names as @林晚. */
const declaredIn = (mentions: readonly ScriptSplitAssetMention[]) =>
  mentions.filter(({ evidence, kind }) => evidence === 'typed-field' || (evidence === 'explicit-at' && kind))

function shownNames(text: string, mentions: readonly ScriptSplitAssetMention[], { namesIn, meant }: AssetNames) {
  const declared = declaredIn(mentions).map(({ rawName, kind }) => {
    const { matches } = meant(rawName, kind ? [kind] : assetKinds)
    return { kind, text: normalizeSearchValue(rawName), ids: matches.map(({ id }) => id) }
  })
  const isCastNamed = declared.some(({ kind }) => kind === 'character')
  // 旧码头 is short for the 旧码头-退潮后的泥滩 in the fields, and 客厅 for 客厅（雨夜） where that has a card.
  // 面馆门口 is no 面馆 either, though it has no card.
  const isShort = ({ asset, searched }: AssetName) =>
    asset.kind !== 'character' &&
    declared.some(({ kind, text: field, ids }) => {
      const [, behind] = field.split(searched, 2)
      return kind === asset.kind && behind !== undefined && (ids.length > 0 || facilityUseOf(behind) === 'passage')
    })
  const isDeclared = ({ asset }: AssetName) => declared.some(({ ids }) => ids.includes(asset.id))
  const keyOf = ({ asset, searched }: AssetName) => `${asset.id} ${searched}`
  const sure = new Set(namesIn(text, { withoutWords: isCastNamed }).map(keyOf))
  return namesIn(text).filter((name) => isDeclared(name) || (sure.has(keyOf(name)) && !isShort(name)))
}

/** 客厅，雨夜 is one place where it has that state, and 林晚，婚纱 one person. */
function withStatesBehindCommas(mentions: readonly ScriptSplitAssetMention[], { meant }: AssetNames) {
  const joined: ScriptSplitAssetMention[] = []
  for (const mention of mentions) {
    const { kind, evidence, rawName } = mention
    const before = joined.at(-1)
    const isBehind = evidence === 'typed-field' && before?.evidence === evidence && before.kind === kind
    if (kind && isBehind && meant(rawName, [kind]).matches.length === 0) {
      const whole = `${before.rawName}·${rawName}`
      const { matches, look } = meant(whole, [kind])
      if (kind === 'character' ? look : matches.length > 0) {
        joined.splice(-1, 1, { ...before, rawName: whole })
        continue
      }
    }
    joined.push(mention)
  }
  return joined
}

function allMentions(unit: BindableUnit, names: AssetNames): ScriptSplitAssetMention[] {
  const { rawBlock, assetMentions } = unit
  // A declared asset list is the last word.
  if (bracketLines(rawBlock).some(({ label }) => label === '资产' || label === '资产引用')) return assetMentions
  const text = shownText(unit, names)
  const marked = explicitNames(text)
  const isShown = ({ rawName, evidence, kind }: ScriptSplitAssetMention) =>
    evidence !== 'explicit-at' || kind !== undefined || marked.includes(rawName)
  const mentions = assetMentions.filter(isShown)
  const keys = new Set(mentions.map(mentionKey))
  const speakers = speakersIn(text, names.peopleCalledLikeWords).map((name) =>
    mentionOf(name, 'exact-name', 'character'),
  )
  const exact = shownNames(text, mentions, names)
    .filter(({ rawName }) => !keys.has(mentionKey({ rawName })))
    .map(({ rawName, asset }) => mentionOf(rawName, 'exact-name', asset.kind))
  return uniqueBy([...mentions, ...speakers, ...exact], mentionKey)
}

interface NamedSelf {
  binding: ScriptSplitAssetBinding
  look: NamedLook | undefined
}

/**
 * In which looks one asset is shown, the usual one first. 林晚 behind 林晚（婚纱） wears that, too, unless one list has
 * the two side by side.
 */
function shownSelves(named: readonly NamedSelf[], lists: readonly (readonly string[])[]): ScriptSplitAssetBinding[] {
  const written = named.filter(({ binding }) => binding.evidence !== 'exact-name')
  const inLists = lists.flatMap((list) => {
    const selves = written.filter(({ binding }) => list.includes(binding.mentionName))
    return selves.map((self) => ({ self, isBesideAnother: selves.length > 1 }))
  })
  const listed = inLists.filter(({ self, isBesideAnother }, at) => at === 0 || self.look || isBesideAnother)
  const dressed = written.filter(({ look }) => look)
  const selves = dressed.length > 0 ? [...listed.map(({ self }) => self), ...dressed] : named.slice(0, 1)
  return uniqueBy(selves, ({ look }) => look?.id)
    .toSorted((a, b) => Number(a.look !== undefined) - Number(b.look !== undefined))
    .map(({ binding }) => binding)
}

/** Indexes the assets once, for any number of units. */
export function createAssetBindingSuggester(
  assets: readonly BindableAsset[],
): (unit: BindableUnit) => AssetBindingSuggestions {
  const names = createAssetNames(
    assets.filter(({ id, name, kind }) => id.trim() && name.trim() && assetKinds.includes(kind)),
  )

  return (unit) => {
    const roleCodes = readRoleCodes(unit.rawBlock)
    const found: NamedSelf[] = []
    const unresolvedAssetMentions: ScriptSplitUnresolvedAssetMention[] = []
    const assetMentions = withStatesBehindCommas(unit.assetMentions, names)
    for (const { rawName: mentionName, kind, evidence, confidence } of allMentions({ ...unit, assetMentions }, names)) {
      const kinds = kind ? [kind] : assetKinds
      const named = names.meant(mentionName, kinds)
      const code = kind === 'character' && !named.matches.length && roleCodes.get(roleCodeOf(mentionName))
      const { matches, look } = code ? names.meant(code, kinds) : named
      const [match, rival] = matches
      const candidate = match && !rival ? assetCandidate(match, look) : undefined
      if (candidate?.imageUrl) {
        const bindingId = `${unit.id}:${candidate.assetId}:${candidate.appearanceId || '__asset__'}`
        const binding = { ...candidate, bindingId, mentionName, evidence, confidence, status: 'suggested' } as const
        found.push({ binding, look })
        if (!match || !lacksNamedLook(match, mentionName, look)) continue
      }
      const unmatched = matches.length ? 'ambiguous' : 'not-found'
      unresolvedAssetMentions.push({
        mentionName,
        evidence,
        ...(kind && { kind }),
        reason: candidate ? 'missing-image' : unmatched,
        candidateAssetIds: matches.map(({ id }) => id),
      })
    }
    const lists = castLists(unit.rawBlock)
    const selves = [...groupBy(found, ({ binding }) => binding.assetId).values()].map((one) => shownSelves(one, lists))
    return {
      suggestedAssetBindings: selves.flatMap(([first]) => first ?? []),
      otherSelves: selves.flatMap(([, ...others]) => others),
      unresolvedAssetMentions,
    }
  }
}

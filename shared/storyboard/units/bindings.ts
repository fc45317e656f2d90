// Which asset image a production unit should be generated with.
import { withoutNote } from '@shared/characters/found-names'
import { assetKinds, episodeAssetNames } from '@shared/episodes/name-index'
import type { AssetKind, NamedAsset } from '@shared/episodes/types'
import { toSimplified } from '@shared/text/script'
import { groupBy, uniqueBy } from '@shared/values'
import { comparableAssetName, explicitNames, mentionKey, mentionOf, readRoleCodes, roleCodeOf } from './mentions'
import { bracketLines } from './readers'
import { withoutSpeech } from './speech'
import type { ScriptSplitAssetMention, ScriptSplitProductionUnit } from './types'

export interface BindableAsset extends NamedAsset {
  kind: AssetKind
  imageUrl?: string
  looks?: readonly { id: string; name: string; isBaseAppearance?: boolean; imageUrl?: string }[]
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

export interface AssetBindingSuggestions {
  suggestedAssetBindings: ScriptSplitAssetBinding[]
  unresolvedAssetMentions: ScriptSplitUnresolvedAssetMention[]
}

type BindableUnit = Pick<ScriptSplitProductionUnit, 'id' | 'rawBlock' | 'assetMentions'>

interface AssetName {
  asset: BindableAsset
  rawName: string
  searched: string
}

function assetCandidate({ id, kind, name, imageUrl, looks = [] }: BindableAsset): ScriptSplitAssetCandidate {
  const appearance = looks.find((look) => look.isBaseAppearance) ?? looks.find((look) => look.imageUrl)
  return {
    assetId: id,
    assetKind: kind,
    assetName: name,
    appearanceId: appearance?.id ?? '',
    appearanceName: appearance?.name ?? '',
    imageUrl: appearance?.imageUrl || imageUrl || '',
  }
}

const searchable = (text: string) => toSimplified(text.normalize('NFKC'))

/** A name that only stands inside a longer one is not found. */
function namesIn(block: string, longestFirst: readonly AssetName[]): AssetName[] {
  const text = searchable(block)
  /** For each position, the length of the name that covers it. */
  const covered = new Uint32Array(text.length)
  return longestFirst.filter(({ searched }) => {
    let found = false
    for (let start = text.indexOf(searched); start >= 0; start = text.indexOf(searched, start + 1)) {
      const range = covered.subarray(start, start + searched.length)
      if (range.some((length) => length > searched.length)) continue
      range.fill(searched.length)
      found = true
    }
    return found
  })
}

/** A segment's text; without what somebody says, where it has fields for whom and what it shows. */
function shownText({ rawBlock, assetMentions }: BindableUnit, names: readonly AssetName[]): string {
  const people = namesIn(rawBlock, names).filter(({ asset }) => asset.kind === 'character')
  const cast = assetMentions.filter(({ kind }) => kind === 'character')
  const speakers = [...people, ...cast].map(({ rawName }) => rawName)
  return declaredIn(assetMentions).some(({ kind }) => kind !== 'prop') ? withoutSpeech(rawBlock, speakers) : rawBlock
}

/** A field can write its names as @林晚. */
const declaredIn = (mentions: readonly ScriptSplitAssetMention[]) =>
  mentions.filter(({ evidence, kind }) => evidence === 'typed-field' || (evidence === 'explicit-at' && kind))

function shownNames(text: string, mentions: readonly ScriptSplitAssetMention[], names: readonly AssetName[]) {
  // 旧码头 is short for the 旧码头-退潮后的泥滩 in the fields.
  const declared = declaredIn(mentions).map(({ rawName }) => rawName)
  const inFields = namesIn(declared.join('\n'), names)
  const isShort = ({ asset, searched }: AssetName) =>
    asset.kind !== 'character' &&
    inFields.some(
      (name) => name.asset.kind === asset.kind && name.searched !== searched && name.searched.includes(searched),
    )
  return namesIn(text, names).filter((name) => inFields.includes(name) || !isShort(name))
}

function allMentions(unit: BindableUnit, names: readonly AssetName[]): ScriptSplitAssetMention[] {
  const { rawBlock, assetMentions } = unit
  // A declared asset list is the last word.
  if (bracketLines(rawBlock).some(({ label }) => label === '资产' || label === '资产引用')) return assetMentions
  const text = shownText(unit, names)
  const marked = explicitNames(text)
  const isShown = ({ rawName, evidence, kind }: ScriptSplitAssetMention) =>
    evidence !== 'explicit-at' || kind !== undefined || marked.includes(rawName)
  const mentions = assetMentions.filter(isShown)
  const keys = new Set(mentions.map(mentionKey))
  const exact = shownNames(text, mentions, names)
    .filter(({ rawName }) => !keys.has(mentionKey({ rawName })))
    .map(({ rawName, asset }) => mentionOf(rawName, 'exact-name', asset.kind))
  return uniqueBy([...mentions, ...exact], mentionKey)
}

/** Indexes the assets once, for any number of units. */
export function createAssetBindingSuggester(
  assets: readonly BindableAsset[],
): (unit: BindableUnit) => AssetBindingSuggestions {
  const names = assets
    .filter(({ id, name, kind }) => id.trim() && name.trim() && assetKinds.includes(kind))
    .flatMap((asset) =>
      episodeAssetNames(asset).map((rawName) => ({ asset, rawName, searched: searchable(rawName).trim() })),
    )
    .filter(({ searched }) => searched)
  const longestFirst = names.toSorted((a, b) => b.searched.length - a.searched.length)
  const byName = groupBy(names, ({ rawName }) => comparableAssetName(rawName))

  function assetsNamed(name: string, kind?: AssetKind): BindableAsset[] {
    const named = (byName.get(comparableAssetName(name)) ?? []).map(({ asset }) => asset)
    const ofKind = named.filter((asset) => !kind || asset.kind === kind)
    return uniqueBy(ofKind, ({ id }) => id)
  }

  return (unit) => {
    const roleCodes = readRoleCodes(unit.rawBlock)
    const bindings: ScriptSplitAssetBinding[] = []
    const unresolvedAssetMentions: ScriptSplitUnresolvedAssetMention[] = []
    for (const { rawName: mentionName, kind, evidence, confidence } of allMentions(unit, longestFirst)) {
      let matches = assetsNamed(mentionName, kind)
      if (!matches.length && kind === 'character')
        matches = assetsNamed(roleCodes.get(roleCodeOf(mentionName)) ?? '', kind)
      if (!matches.length) matches = assetsNamed(withoutNote(mentionName), kind)
      const candidate = matches.length === 1 ? matches.map(assetCandidate)[0] : undefined
      if (candidate?.imageUrl) {
        const bindingId = `${unit.id}:${candidate.assetId}:${candidate.appearanceId || '__asset__'}`
        bindings.push({ ...candidate, bindingId, mentionName, evidence, confidence, status: 'suggested' })
        continue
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
    return { suggestedAssetBindings: uniqueBy(bindings, ({ assetId }) => assetId), unresolvedAssetMentions }
  }
}

// Do the assets that an episode and its split document name exist, and which image would each unit use?
import { isUnnamedExtras } from '@shared/characters/asset-kind'
import { bindableAsset, type EpisodeAssetInventoryItem } from '@shared/episodes/inventory'
import { buildAssetNameIndex, episodeAssetGroups } from '@shared/episodes/name-index'
import type { AssetKind, NamedAsset } from '@shared/episodes/types'
import { peopleKnownIn } from '@shared/screenplay/known-people'
import { readScriptLine } from '@shared/screenplay/script-line'
import { isNumberedPlayer } from '@shared/screenplay/speaker'
import { spokenLines } from '@shared/screenplay/spoken-lines'
import { createAssetBindingSuggester } from '@shared/storyboard/units/bindings'
import { compileScriptSplitProductionDocument } from '@shared/storyboard/units/compile'
import type { ScriptSplitProductionUnit as Unit } from '@shared/storyboard/units/types'
import { normalizeSearchValue } from '@shared/text/search'
import { groupBy, uniqueBy } from '@shared/values'
import type {
  EpisodeAssetAuditEpisode,
  EpisodeAssetAuditRequest,
  EpisodeAssetAuditResult,
  EpisodeAssetAuditSegment,
  EpisodeAssetReferenceIssue,
} from './audit-types'

const MENTION_EXCERPT_LENGTH = 400

/** What the library need not hold. */
const isNeedless = (name: string, kind: AssetKind | undefined, candidateIds: readonly string[], speaks: boolean) =>
  kind === 'character' && !candidateIds.length && isUnnamedExtras(name, speaks)

type NameLists = Record<'characters' | 'scenes' | 'props', readonly NamedAsset[]>

function auditEpisodeAssetReferences(episode: EpisodeAssetAuditEpisode & NameLists): EpisodeAssetReferenceIssue[] {
  const index = buildAssetNameIndex(episodeAssetGroups(episode))
  const lines = spokenLines(episode.chapterPlainText ?? '')
  const readings = lines.map(({ text }) => readScriptLine(text, index.isPerson))
  const references = readings.flatMap((reading) => reading.references).filter(({ inferred }) => !inferred)
  const speeches = readings.filter(({ role, body }) => role === 'mentioned' && body)
  const speakers = new Set(speeches.flatMap((speech) => speech.references.map(({ name }) => name)))
  const { listed, proven } = peopleKnownIn(readings)
  const distinct = uniqueBy(references, ({ kind, name }) => `${kind}: ${normalizeSearchValue(name)}`)
  return distinct.flatMap(({ kind, name, evidence: found }) => {
    const ids = [...index.find(kind, name)]
    if (ids.length === 1 || isNeedless(name, kind, ids, speakers.has(name))) return []
    const isStranger = kind === 'character' && !ids.length && !listed.has(name)
    // 15号：暴雨 is a date. Where the script lists its people, who isn't there and speaks once is mostly a field.
    if (isStranger && (isNumberedPlayer(name) || (listed.size > 0 && !proven.has(name)))) return []
    const { written: evidence = found } = lines.find(({ text }) => text === found) ?? {}
    return { kind, name, evidence, reason: ids.length ? 'ambiguous' : 'not-found', candidateAssetIds: ids }
  })
}

type Worn = (unit: Unit, character: EpisodeAssetInventoryItem) => string | undefined

/** What the unit says somebody wears: 林晚（婚纱）, or a look in its text that only one of them has. */
function createLookReader(characters: readonly EpisodeAssetInventoryItem[]): Worn {
  const index = buildAssetNameIndex({ character: characters, scene: [], prop: [] })
  const owners = groupBy(
    characters.flatMap(({ id, looks = [] }) => looks.map(({ name }) => ({ id, name: name.trim() }))),
    ({ name }) => name,
  )
  return ({ rawBlock, assetMentions }, { id, looks = [] }) => {
    const noted = assetMentions.map(({ rawName }) => index.meant('character', rawName))
    const worn = noted.find(({ ids, look }) => look && ids.has(id))?.look
    const own = looks.map(({ name }) => name.trim()).filter((name) => owners.get(name)?.length === 1)
    const told = own.filter((name) => rawBlock.includes(name)).sort((a, b) => b.length - a.length)
    return worn?.name.trim() ?? told[0]
  }
}

function appearanceChanges(
  previous: Unit,
  unit: Unit,
  characters: readonly EpisodeAssetInventoryItem[],
  wornIn: Worn,
): string[] {
  return characters.flatMap((character) => {
    const [before, after] = [previous, unit].map((one) => wornIn(one, character))
    return before && after && before !== after
      ? `${character.name} 的形象从 ${before} 变为 ${after}，核对换装镜头。`
      : []
  })
}

function holderChanges(previous: Unit, unit: Unit): string[] {
  const holders = new Map(previous.shotlist?.spatialLock.props.map(({ assetName, owner }) => [assetName, owner]))
  return (unit.shotlist?.spatialLock.props ?? []).flatMap(({ assetName, owner }) => {
    const before = holders.get(assetName)
    return before && owner && before !== owner ? `${assetName} 的持有人从 ${before} 变为 ${owner}，核对交接镜头。` : []
  })
}

function mentionExcerpt({ rawBlock, source }: Unit, name: string): string {
  const line = rawBlock.split('\n').find((text) => text.includes(name))
  return line?.trim().slice(0, MENTION_EXCERPT_LENGTH) || source.sourceExcerpt
}

export function auditEpisodeStoryboard({
  assets,
  document,
  episode,
}: EpisodeAssetAuditRequest): EpisodeAssetAuditResult {
  const ofKind = (wanted: AssetKind) => assets.filter(({ kind }) => kind === wanted)
  const groups = { characters: ofKind('character'), scenes: ofKind('scene'), props: ofKind('prop') }
  const characters = new Map(groups.characters.map((character) => [character.id, character]))
  const { units, warnings } = document ? compileScriptSplitProductionDocument(document) : { units: [], warnings: [] }
  const suggestBindings = createAssetBindingSuggester(assets.map(bindableAsset))
  const wornIn = createLookReader(groups.characters)

  const segments = units.map((unit, index): EpisodeAssetAuditSegment => {
    const { suggestedAssetBindings, unresolvedAssetMentions } = suggestBindings(unit)
    const cast = suggestedAssetBindings
      .filter(({ assetKind }) => assetKind === 'character')
      .flatMap(({ assetId }) => characters.get(assetId) ?? [])
    const previous = unit.continuityHint === 'reset' ? undefined : units[index - 1]
    return {
      id: unit.id,
      number: unit.number,
      title: unit.title,
      rawBlock: unit.rawBlock,
      excerpt: unit.source.sourceExcerpt,
      suggestedAssetBindings,
      unresolvedAssetMentions: unresolvedAssetMentions
        .filter(({ mentionName, kind, candidateAssetIds }) => !isNeedless(mentionName, kind, candidateAssetIds, false))
        .map((mention) => ({ ...mention, excerpt: mentionExcerpt(unit, mention.mentionName) })),
      changes: previous ? [...appearanceChanges(previous, unit, cast, wornIn), ...holderChanges(previous, unit)] : [],
    }
  })
  return { issues: auditEpisodeAssetReferences({ ...episode, ...groups }), warnings, segments }
}

/*
 * Works out which characters, scenes and props belong to an episode, and which of them are on
 * screen. The assets are indexed once; each episode then yields observations from its script
 * lines, its titles and outline texts, and the chapter titles recorded with scenes and props.
 * These are reduced to distinct ones and joined, kind by kind, with the stored overrides. An
 * observation of any role associates an asset, but only the roles visible and present make it a
 * visual reference.
 */
import { normalizeChapterAssetAssociationOverrides, uniqueIds } from '@shared/images/associations'
import { toSimplified } from '@shared/text/script'
import { uniqueBy } from '@shared/values'
import { isNonPresent, readScriptLine } from '../screenplay/script-line'
import { spokenLines } from '../screenplay/spoken-lines'
import { createChapterFinder, episodeTitleKey } from './episode-titles'
import { type AssetNameIndex, buildAssetNameIndex, type EpisodeAssetGroups, episodeAssetGroups } from './name-index'
import type {
  AssetKind,
  EffectiveAssetItem,
  EpisodeAssetAssociations,
  EpisodeAssetObservation,
  EpisodeAssetResolutionInput,
  EpisodeAssets,
  EpisodeTexts,
  ObservationRole,
  TitledAsset,
} from './types'

type Sighting = Pick<EpisodeAssetObservation, 'kind' | 'id' | 'role'>
type ObservationsByTitle = Map<number | string, EpisodeAssetObservation[]>

const CLAUSE_END = /[，,。；;！？!?]/

/**
 * The result keeps the order of allIds and drops ids that are not in it. Exclusion beats
 * inclusion, and inclusion beats automatic: with a, b, c known, a and b automatic, b and c
 * included and a excluded, b and c remain, both manual.
 */
export function resolveEffectiveItems(
  allIds: readonly string[],
  automaticIds: Iterable<string>,
  includedIds: Iterable<string>,
  excludedIds: Iterable<string>,
): EffectiveAssetItem[] {
  const automatic = new Set(automaticIds)
  const included = new Set(includedIds)
  const excluded = new Set(excludedIds)
  return allIds
    .filter((id) => !excluded.has(id) && (automatic.has(id) || included.has(id)))
    .map((id) => ({ id, source: included.has(id) ? 'manual' : 'automatic' }))
}

/** A name that fits several assets proves none of them. */
function sightings(kind: AssetKind, ids: ReadonlySet<string>, role: ObservationRole): Sighting[] {
  // Only characters are ever visible; a scene or prop in a visible clause is present, which
  // associate treats alike.
  const roleOfKind = role === 'visible' && kind !== 'character' ? 'present' : role
  // Two ids under one name both become uncertain: they stay associated, but neither gets on screen
  // through this name.
  return [...ids].map((id) => ({ kind, id, role: ids.size > 1 ? 'uncertain' : roleOfKind }))
}

/**
 * Gives the whole text one role, so a caller that wants finer roles has to cut the text first.
 */
function scanSightings(index: AssetNameIndex, text: string, role: ObservationRole): Sighting[] {
  return index.scan(text).flatMap(({ kind, ids }) => sightings(kind, ids, role))
}

function lineSightings(index: AssetNameIndex, line: string): Sighting[] {
  const { references, body, role } = readScriptLine(line, index.isPerson)
  const explicit = references.flatMap(({ kind, name, role }) => sightings(kind, index.find(kind, name), role))
  // Outside visible lines a single role fits the whole body, so it is scanned uncut.
  if (role !== 'visible') return [...explicit, ...scanSightings(index, body, role)]

  // Without this the scan would find the speaker's name in 的声音 clauses and put on screen somebody
  // who is merely heard.
  const isOnlyHeard = (clause: string) =>
    toSimplified(clause).includes('的声音') &&
    references.some(({ inferred, name }) => inferred && clause.includes(name))
  // Each clause is judged alone, so one that recalls an absent person doesn't take those in the
  // next clause off screen.
  const scanned = body
    .split(CLAUSE_END)
    .flatMap((clause) =>
      scanSightings(index, clause, isNonPresent(clause) || isOnlyHeard(clause) ? 'mentioned' : 'visible'),
    )
  return [...explicit, ...scanned]
}

/**
 * Names are looked for in the text of a spoken line, while its written form is kept as evidence. A
 * missing script gives no observations.
 */
function scriptObservations(index: AssetNameIndex, script = ''): EpisodeAssetObservation[] {
  return spokenLines(script)
    .map(({ text, written }) => ({ text: text.trim(), evidence: written.trim() }))
    .filter(({ text }) => text)
    .flatMap(({ text, evidence }) =>
      lineSightings(index, text).map((sighting) => ({ ...sighting, evidence, source: 'text' })),
    )
}

/**
 * Being named in a title or summary associates an asset but never shows it on screen, hence the
 * role mentioned. Absent fields are scanned as empty text.
 */
function metadataObservations(index: AssetNameIndex, episode: EpisodeTexts): EpisodeAssetObservation[] {
  const { chapterTitle, chapterSummary, outlineTitle, outlineConflict, outlineSummary } = episode
  return [chapterTitle, chapterSummary, outlineTitle, outlineConflict, outlineSummary].flatMap((evidence = '') =>
    scanSightings(index, evidence, 'mentioned').map((sighting) => ({ ...sighting, evidence, source: 'metadata' })),
  )
}

function recordedTitles(asset: TitledAsset): Set<string> {
  const { firstSeenTitle = '', chapterTitles = [], sourceRefs = [], appearances = [], evidence = [] } = asset
  const cited = [...sourceRefs, ...appearances, ...evidence].map(({ chapterTitle }) => chapterTitle)
  return new Set([firstSeenTitle, ...chapterTitles, ...cited])
}

/** For each episode, by its id or else its number, the scenes and props whose extraction recorded it. */
function indexByTitle({ scenes, props = [], chapters = [] }: EpisodeAssets): ObservationsByTitle {
  const byTitle: ObservationsByTitle = new Map()
  const finderOf = createChapterFinder(chapters)
  const add = (kind: AssetKind, asset: TitledAsset) => {
    const find = finderOf(asset)
    for (const evidence of recordedTitles(asset)) {
      // A title that matches a known chapter is filed under that chapter's id, any other under its
      // title key; the resolver looks up both.
      const key = find(evidence)?.id ?? episodeTitleKey(evidence)
      // An episode without a chapter id looks up the empty key, so anything filed there would be
      // attached to all such episodes.
      if (key === '') continue
      const observations = byTitle.get(key) ?? []
      observations.push({ kind, id: asset.id, role: 'uncertain', evidence, source: 'metadata' })
      byTitle.set(key, observations)
    }
  }
  for (const scene of scenes) add('scene', scene)
  for (const prop of props) add('prop', prop)
  return byTitle
}

function associate(
  groups: EpisodeAssetGroups,
  observations: EpisodeAssetObservation[],
  storedOverrides: unknown,
): EpisodeAssetAssociations {
  const resolveKind = (kind: AssetKind, included: readonly string[], excluded: readonly string[]) => {
    const allIds = uniqueIds(groups[kind].map(({ id }) => id))
    const ofKind = observations.filter((observation) => observation.kind === kind)
    const observed = new Set(ofKind.map(({ id }) => id))
    // Ids that were only heard, mentioned or uncertain are left out here, though they count as
    // observed.
    const onScreen = ofKind.filter(({ role }) => role === 'visible' || role === 'present').map(({ id }) => id)
    // Overrides don't touch automaticIds, so an excluded id can still be listed there. An included
    // one enters both other lists, even if nothing observed it.
    return {
      automaticIds: allIds.filter((id) => observed.has(id)),
      effective: resolveEffectiveItems(allIds, observed, included, excluded),
      visual: resolveEffectiveItems(allIds, onScreen, included, excluded),
    }
  }
  const overrides = normalizeChapterAssetAssociationOverrides(storedOverrides)
  const characters = resolveKind('character', overrides.includedCharacterIds, overrides.excludedCharacterIds)
  const scenes = resolveKind('scene', overrides.includedSceneLocationIds, overrides.excludedSceneLocationIds)
  const props = resolveKind('prop', overrides.includedPropItemIds, overrides.excludedPropItemIds)
  return {
    automaticCharacterIds: characters.automaticIds,
    automaticSceneLocationIds: scenes.automaticIds,
    automaticPropItemIds: props.automaticIds,
    characters: characters.effective,
    scenes: scenes.effective,
    props: props.effective,
    observations,
    visualReferences: { characters: characters.visual, scenes: scenes.visual, props: props.visual },
  }
}

/** Indexes a project's assets once, for any number of its episodes. Make a new one when the assets change. */
export function createEpisodeAssetResolver(assets: EpisodeAssets): (episode: EpisodeTexts) => EpisodeAssetAssociations {
  const groups = episodeAssetGroups(assets)
  const index = buildAssetNameIndex(groups)
  const byTitle = indexByTitle(assets)
  return (episode) => {
    const { chapterId = '', chapterTitle = '' } = episode
    const observations = [
      ...scriptObservations(index, episode.chapterPlainText),
      ...metadataObservations(index, episode),
      ...[chapterId, episodeTitleKey(chapterTitle)].flatMap((key) => byTitle.get(key) ?? []),
    ]
    // Evidence is not part of the key: a character visible in ten script lines leaves one
    // observation, but one who is also mentioned there leaves two.
    const distinct = uniqueBy(observations, ({ kind, id, role, source }) => `${kind} ${role} ${source} ${id}`)
    return associate(groups, distinct, episode.overrides)
  }
}

/** Which characters, scenes and props belong to one episode, and which of them are on screen. */
export function resolveEpisodeAssetAssociations(input: EpisodeAssetResolutionInput): EpisodeAssetAssociations {
  // The input serves as both assets and episode, and the index is built anew on every call; for
  // many episodes, keep one resolver instead.
  return createEpisodeAssetResolver(input)(input)
}

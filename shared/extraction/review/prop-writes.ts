// What the chosen candidates of a review make of the prop library.
import { type WithRemovals, withoutRemoved } from '@shared/assets/removed-labels'
import { buildCharacterAppearanceLookup, uniqueOwners } from '@shared/characters/name-index'
import { normalizePropName, uniquePropStrings } from '@shared/props/labels'
import { aliasesBeside, mergePropStates } from '@shared/props/merge'
import type { ExtractedProp, PropItemRecord } from '@shared/props/types'
import { sceneShouldRunAsDerivedState } from '@shared/scenes/asset-state'
import { withFormerNames } from '@shared/scenes/former-names'
import { uniqueEvidence } from '@shared/scenes/lists'
import { groupBy, uniqueTrimmedList } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { asAppearanceOwners } from './character-candidates'
import { type KnownProp, type PropReviewCandidate, resolvePropReviewTarget, rootOf } from './prop-candidates'
import { firstSeenIn, foundNameOf, higherImportance, isChosen } from './rows'

interface PropWrite {
  /** Empty for a new prop. */
  targetId: string
  fields: Partial<PropItemRecord>
}

type Told = Pick<PropItemRecord, 'appearances' | 'chapterTitles'>

interface TargetedRow {
  row: PropReviewCandidate
  targetId: string
}

function joinFindings(held: (ExtractedProp & WithRemovals) | PropItemRecord, found: ExtractedProp) {
  return {
    ...mergePropStates(held, found),
    visualDescription: held.visualDescription || found.visualDescription,
    storyFunction: uniquePropStrings(
      [held.storyFunction, found.storyFunction].flatMap((text) => text.split('；')),
    ).join('；'),
    chapterTitles: uniqueTrimmedList([...held.chapterTitles, ...found.chapterTitles]),
    tags: uniquePropStrings([...held.tags, ...withoutRemoved(held, found.tags)], 10),
    evidence: uniqueEvidence([...held.evidence, ...found.evidence], 12),
    appearances: uniqueEvidence([...held.appearances, ...found.appearances], 30),
    importance: higherImportance(held.importance, found.importance),
  }
}

function mergeReviewPropCandidates(target: PropReviewCandidate, incoming: PropReviewCandidate): PropReviewCandidate {
  return {
    ...target,
    ...joinFindings(target, incoming),
    aliases: aliasesBeside(target.name, [...target.aliases, incoming.name, ...incoming.aliases]),
    holderName: incoming.holderName || target.holderName,
    confidence: Math.max(target.confidence, incoming.confidence),
  }
}

/** A prop keeps the name that it has in the library, unless the author has typed another in the review. */
function underLibraryName({ row, targetId }: TargetedRow, props: readonly KnownProp[]): TargetedRow {
  const held = props.find(({ id }) => id === targetId)
  const isTyped = row.name.trim() !== foundNameOf(row).trim()
  if (!held || isTyped) return { row, targetId }
  return { row: { ...row, name: held.name, aliases: [row.name, ...row.aliases] }, targetId }
}

/** Two props never get one name: the later is told apart by a suffix, and keeps its name as an alias. */
function nameIndependentPropCandidates(rows: readonly TargetedRow[], props: readonly KnownProp[]): TargetedRow[] {
  const updated = new Set(rows.map(({ targetId }) => targetId))
  const occupied = new Set(props.filter(({ id }) => !updated.has(id)).map(({ name }) => normalizePropName(name)))
  const reserved = new Set([...occupied, ...rows.map(({ row }) => normalizePropName(row.name))])
  return rows.map(({ row, targetId }) => {
    const base = row.name.trim()
    const isItsOwn = props.some((prop) => prop.id === targetId && prop.name === row.name)
    let name = base
    if (!isItsOwn && occupied.has(normalizePropName(base)))
      for (let number = 2; reserved.has(normalizePropName(name)); number++) name = `${base}（独立${number}）`
    occupied.add(normalizePropName(name))
    reserved.add(normalizePropName(name))
    return {
      targetId,
      row: { ...row, name, aliases: name === base ? row.aliases : uniquePropStrings([...row.aliases, base]) },
    }
  })
}

/** The last chapter that tells the state, or else of the thing; -1 where nobody knows. */
function lastTold({ appearances, chapterTitles }: Told, titles: readonly string[]): number {
  const stated = appearances.flatMap(({ state, chapterTitle }) => (state ? chapterTitle : []))
  return Math.max(-1, ...(stated.length > 0 ? stated : chapterTitles).map((title) => titles.lastIndexOf(title)))
}

/** It follows the text, but neither over a later chapter nor over what somebody has written since the text was read. */
function presentState(
  prop: PropItemRecord,
  row: PropReviewCandidate,
  found: string,
  startedAt: string,
  titles: readonly string[],
): string {
  const isUntouched = startedAt !== '' && Date.parse(prop.updatedAt) <= Date.parse(startedAt)
  const foundAt = lastTold(row, titles)
  const isEarlier = foundAt >= 0 && foundAt < lastTold(prop, titles)
  return row.stateEdited || (isUntouched && !isEarlier) ? found : prop.currentState || found
}

function buildReviewedPropUpdate(
  prop: PropItemRecord,
  row: PropReviewCandidate,
  { sceneId, holderId }: { sceneId: string; holderId: string },
  startedAt: string,
  titles: readonly string[],
) {
  const found = joinFindings(prop, row)
  return {
    ...found,
    currentState: presentState(prop, row, found.currentState, startedAt, titles),
    name: row.name,
    aliases: aliasesBeside(row.name, [...prop.aliases, prop.name, ...withoutRemoved(prop, row.aliases)]),
    type: prop.type && prop.type !== '道具' ? prop.type : row.type,
    firstSeenTitle: firstSeenIn(prop, row, titles),
    sceneLocationId: prop.sceneLocationId || sceneId,
    characterIds: uniqueTrimmedList([...prop.characterIds, holderId]),
  }
}

function buildNewProp(row: PropReviewCandidate, sceneLocationId: string, characterId: string): PropWrite['fields'] {
  const { name, type, description, visualDescription, storyFunction, currentState, importance } = row
  const { extractionAssetId: id, firstSeenTitle, chapterTitles, tags, appearances, evidence } = row
  const texts = { name, type, description, visualDescription, storyFunction, currentState, firstSeenTitle }
  const aliases = aliasesBeside(name, [...row.aliases, foundNameOf(row)])
  return { id, ...texts, aliases, chapterTitles, sceneLocationId, characterId, tags, appearances, evidence, importance }
}

type Linkable = Pick<ProjectWorkspace, 'sceneLocations' | 'characters'>

/** The scene and the holder that a candidate names, as ids: '' for whom the project does not know, or not for certain. */
export function propLinkFinder({ sceneLocations, characters }: Linkable) {
  const scenes = withFormerNames(sceneLocations)
  const namesOf = ({ name, aliases }: (typeof scenes)[number]) => [name, ...aliases].map(normalizePropName)
  const bases = scenes.filter((scene) => !sceneShouldRunAsDerivedState(scene))
  // Of a place in several states, its base.
  const sceneIds = new Map([...uniqueOwners(bases, namesOf), ...uniqueOwners(scenes, namesOf)])
  const holderOf = buildCharacterAppearanceLookup(asAppearanceOwners(characters), [])
  return ({ sceneName = '', holderName = '' }: Pick<PropReviewCandidate, 'sceneName' | 'holderName'>) => ({
    sceneId: (sceneName.trim() && sceneIds.get(normalizePropName(sceneName))) || '',
    holderId: holderOf({ characterName: holderName }),
  })
}

/**
 * Throws a sentence for the user when a target cannot be followed. `startedAt` says when the extraction began; where that
 * is not known, every state that is filled stays.
 */
export function planPropReviewWrites(
  candidates: readonly PropReviewCandidate[],
  { propItems, chapters, ...linkable }: Linkable & Pick<ProjectWorkspace, 'propItems' | 'chapters'>,
  startedAt = '',
): PropWrite[] {
  const chosen = candidates.filter(isChosen)
  const groups = [...groupBy(chosen, (row) => rootOf(row, chosen))].map(([root, members]) =>
    members.filter((row) => row !== root).reduce(mergeReviewPropCandidates, root),
  )
  const rows = [...groupBy(groups, (group) => resolvePropReviewTarget(group, propItems) || group)].map(
    ([target, members]) =>
      underLibraryName(
        { targetId: typeof target === 'string' ? target : '', row: members.reduce(mergeReviewPropCandidates) },
        propItems,
      ),
  )

  const linksOf = propLinkFinder(linkable)
  const titles = chapters.map(({ title }) => title.trim())
  return nameIndependentPropCandidates(rows, propItems).map(({ row, targetId }) => {
    const prop = propItems.find(({ id }) => id === targetId)
    const links = linksOf(row)
    const fields = prop
      ? buildReviewedPropUpdate(prop, row, links, startedAt, titles)
      : buildNewProp(row, links.sceneId, links.holderId)
    return { targetId, fields }
  })
}

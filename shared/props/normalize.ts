import { normalizePropCharacterLinks } from '@shared/images/associations'
import { namedRecordsInOrder, normalizeAssetImportance, readEvidence, readPassages } from '@shared/scenes/asset-fields'
import { scalarText, scalarTextList, storedTimes, type UnknownRecord } from '@shared/values'
import type { PropAppearance, PropItemRecord } from './types'

const SNIPPET_LENGTH = 180

export const normalizePropImportance = normalizeAssetImportance

function normalizePropAppearances(value: unknown): PropAppearance[] {
  return readPassages(value, 30, (entry) => ({
    chapterTitle: scalarText(entry.chapterTitle),
    snippet: scalarText(entry.snippet, SNIPPET_LENGTH),
    sceneName: scalarText(entry.sceneName),
    holderName: scalarText(entry.holderName),
    state: scalarText(entry.state),
    function: scalarText(entry.function),
  }))
}

/** With `characterIds`, links to anyone else are dropped. */
export function normalizePropItem(
  stored: UnknownRecord,
  sortOrder: number,
  characterIds?: ReadonlySet<string>,
): PropItemRecord {
  return {
    ...stored,
    id: scalarText(stored.id),
    name: scalarText(stored.name),
    aliases: scalarTextList(stored.aliases, 12),
    type: scalarText(stored.type) || '道具',
    description: scalarText(stored.description),
    visualDescription: scalarText(stored.visualDescription),
    storyFunction: scalarText(stored.storyFunction),
    currentState: scalarText(stored.currentState),
    firstSeenTitle: scalarText(stored.firstSeenTitle),
    chapterTitles: scalarTextList(stored.chapterTitles),
    sceneLocationId: scalarText(stored.sceneLocationId),
    ...normalizePropCharacterLinks(stored, characterIds),
    tags: scalarTextList(stored.tags, 10),
    propImages: scalarTextList(stored.propImages),
    appearances: normalizePropAppearances(stored.appearances),
    evidence: readEvidence(stored.evidence, 12, SNIPPET_LENGTH),
    importance: normalizePropImportance(stored.importance),
    sortOrder,
    ...storedTimes(stored),
  }
}

/** Links to anyone who is not among `characters` are dropped. */
export function normalizePropItems(value: unknown, characters: readonly { id: string }[] = []): PropItemRecord[] {
  const characterIds = new Set(characters.map(({ id }) => id))
  return namedRecordsInOrder(value).map((stored, sortOrder) => normalizePropItem(stored, sortOrder, characterIds))
}

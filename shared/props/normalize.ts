import { normalizePropCharacterLinks } from '@shared/images/associations'
import {
  fieldList,
  fieldText,
  namedRecordsInOrder,
  normalizeAssetImportance,
  readEvidence,
  readPassages,
  readTimestamps,
} from '@shared/scenes/asset-fields'
import type { PropAppearance, PropItemRecord } from './types'

const SNIPPET_LENGTH = 180

export const normalizePropImportance = normalizeAssetImportance

export function normalizePropAppearances(value: unknown): PropAppearance[] {
  return readPassages(value, 30, (entry) => ({
    chapterTitle: fieldText(entry.chapterTitle),
    snippet: fieldText(entry.snippet, SNIPPET_LENGTH),
    sceneName: fieldText(entry.sceneName),
    holderName: fieldText(entry.holderName),
    state: fieldText(entry.state),
    function: fieldText(entry.function),
  }))
}

/** Links to anyone who is not among `characters` are dropped. */
export function normalizePropItems(value: unknown, characters: readonly { id: string }[] = []): PropItemRecord[] {
  const characterIds = new Set(characters.map(({ id }) => id))
  return namedRecordsInOrder(value).map((stored, sortOrder) => ({
    ...stored,
    id: fieldText(stored.id),
    name: fieldText(stored.name),
    aliases: fieldList(stored.aliases, 12),
    type: fieldText(stored.type) || '道具',
    description: fieldText(stored.description),
    visualDescription: fieldText(stored.visualDescription),
    storyFunction: fieldText(stored.storyFunction),
    currentState: fieldText(stored.currentState),
    firstSeenTitle: fieldText(stored.firstSeenTitle),
    chapterTitles: fieldList(stored.chapterTitles, 40),
    sceneLocationId: fieldText(stored.sceneLocationId),
    ...normalizePropCharacterLinks(stored, characterIds),
    tags: fieldList(stored.tags, 10),
    propImages: fieldList(stored.propImages),
    appearances: normalizePropAppearances(stored.appearances),
    evidence: readEvidence(stored.evidence, 12, SNIPPET_LENGTH),
    importance: normalizePropImportance(stored.importance),
    sortOrder,
    ...readTimestamps(stored),
  }))
}

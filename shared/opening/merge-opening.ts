// Brings an opening into a project that exists: what is missing is added, and only blanks are filled in.
import type { ChapterContext } from '@shared/chapters/outline-sync'
import { toldApartByNotes, withoutNote } from '@shared/characters/found-names'
import { cloneCharacters } from '@shared/characters/normalize'
import type { CharacterRecord } from '@shared/characters/types'
import type { OutlineVolume, WorkflowDocument } from '@shared/outline/types'
import { addedSectionsAlone, isPlaceholderWorkflowDocument } from '@shared/outline/workflow-documents'
import { nowIso } from '@shared/values'
import {
  normalizeCharacterRelationships,
  normalizeOrganizations,
  normalizeWorldviewEntries,
} from '@shared/workspace/story-records'
import type { CharacterRelationship, ProjectWorkspace, WorldviewEntry } from '@shared/workspace/types'
import { mergeOutline } from './merge-outline'
import { byName, byTitle, type Find, inOrder, isBlank, mergeRecords, withKey } from './merge-records'
import { bindRelationships, createPersonFinder, namesApart, type OpenEnds, titleKey } from './references'
import type { StoryOpeningResult } from './types'

/** How many records of each kind were added or filled in. */
export type OpeningCounts = Record<Exclude<keyof StoryOpeningResult, 'notes'>, number>

/**
 * Of two namesakes the first: a third would help nobody. An opening that has both 沈舟 and 沈舟（老年） need not
 * mean the project's 沈舟（少年） by the first.
 */
function personFinder(offered: readonly { name: string }[]): Find<CharacterRecord> {
  const apart = toldApartByNotes(offered.map(({ name }) => name))
  return (list, { name }) => {
    const isApart = apart.includes(name) && withoutNote(name) === name
    const person = isApart ? undefined : createPersonFinder(list)(name)
    return list.findIndex((other) => (person ? other === person : byName(other) === byName({ name })))
  }
}

export type Tie = Pick<CharacterRelationship, 'fromCharacterId' | 'toCharacterId' | 'type'>

const kindOf = ({ type }: Tie) => (isBlank(type) ? '' : titleKey(type).replace(/关系$/, ''))

/** 师徒 and 师徒关系 are one tie, 师徒 and 仇人 are two. One without a name may be any. */
export function isSameTie(one: Tie, other: Tie): boolean {
  const [kind, otherKind] = [kindOf(one), kindOf(other)]
  const isSamePair = one.fromCharacterId === other.fromCharacterId && one.toCharacterId === other.toCharacterId
  return isSamePair && (kind.includes(otherKind) || otherKind.includes(kind))
}

const findTie: Find<CharacterRelationship> = (ties, offered) => ties.findIndex((tie) => isSameTie(tie, offered))

/** A port and the guild that is called after it are two entries. */
const findEntry: Find<WorldviewEntry> = (entries, offered) =>
  entries.findIndex(
    (entry) => byTitle(entry) === byTitle(offered) && (entry.type === offered.type || isBlank(entry.content)),
  )

function mergeCast(held: ProjectWorkspace, result: StoryOpeningResult) {
  const named = namesApart(result.characters, result.characterRelationships, held.characters)
  const characters = mergeRecords(
    held.characters,
    cloneCharacters(named.filter(byName)),
    personFinder(named),
    ['role', 'description'],
    inOrder,
  )
  const { bound, open } = bindRelationships(result.characterRelationships, characters)
  const cast = {
    characters,
    organizations: mergeRecords(
      held.organizations,
      normalizeOrganizations(result.organizations.filter(byName)),
      withKey(byName),
      ['type', 'description', 'motto'],
      inOrder,
    ),
    characterRelationships: mergeRecords(held.characterRelationships, normalizeCharacterRelationships(bound), findTie, [
      'type',
      'description',
    ]),
  }
  return { cast, open }
}

function writtenDocument(document: WorkflowDocument, offered: string): string {
  if (isPlaceholderWorkflowDocument(document)) return offered
  const added = addedSectionsAlone(document)
  return added ? `${offered}\n\n${added}` : document.content
}

function mergeDocuments(volume: OutlineVolume, result: StoryOpeningResult): OutlineVolume {
  const workflowDocuments = volume.workflowDocuments.map((document) => {
    const offered = result.workflowDocuments[document.key]?.trim()
    const content = offered ? writtenDocument(document, offered) : document.content
    return content === document.content ? document : { ...document, content, updatedAt: nowIso() }
  })
  return { ...volume, workflowDocuments }
}

export interface MergedOpening {
  workspace: ProjectWorkspace
  counts: OpeningCounts
  openEnds: OpenEnds
}

/** The workflow documents, and items without a volume of their own, go to the volume `volumeId`. */
export function mergeStoryOpening(
  held: ProjectWorkspace,
  result: StoryOpeningResult,
  context: ChapterContext,
  volumeId: string,
): MergedOpening {
  const entries = normalizeWorldviewEntries(result.worldviewEntries.filter(byTitle))
  const { cast, open } = mergeCast(held, result)
  const { outline, astray } = mergeOutline(held, result, context, volumeId)
  const merged = {
    worldviewEntries: mergeRecords(held.worldviewEntries, entries, findEntry, ['type', 'content'], inOrder),
    ...cast,
    ...outline,
  }
  const outlineVolumes = merged.outlineVolumes.map((volume) =>
    volume.id === volumeId ? mergeDocuments(volume, result) : volume,
  )

  const countNew = (after: readonly object[], before: readonly object[]) =>
    after.filter((entry) => !before.includes(entry)).length
  const count = (kind: keyof typeof merged) => countNew(merged[kind], held[kind])
  const documentsOf = (volumes: OutlineVolume[]) => volumes.find(({ id }) => id === volumeId)?.workflowDocuments ?? []
  const counts = {
    worldviewEntries: count('worldviewEntries'),
    characters: count('characters'),
    organizations: count('organizations'),
    characterRelationships: count('characterRelationships'),
    outlineVolumes: count('outlineVolumes'),
    outlineItems: count('outlineItems'),
    chapters: count('chapters'),
    plotThreads: count('plotThreads'),
    workflowDocuments: countNew(documentsOf(outlineVolumes), documentsOf(held.outlineVolumes)),
  }
  const outlineItems = merged.outlineItems.map((item, sortOrder) => ({ ...item, sortOrder }))
  return {
    workspace: { ...held, ...merged, outlineVolumes, outlineItems },
    counts,
    openEnds: { relationships: open, outlineItems: astray },
  }
}

// Brings an opening into a project that exists: what is missing is added, and only blanks are filled in.
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { type ChapterContext, hasWrittenContent } from '@shared/chapters/outline-sync'
import { aliasesInTags } from '@shared/characters/aliases'
import { toldApartByNotes, withoutNote } from '@shared/characters/found-names'
import { cloneCharacters } from '@shared/characters/normalize'
import type { CharacterRecord } from '@shared/characters/types'
import { deletionTest } from '@shared/extraction/deletions'
import type { StoryMaterialType } from '@shared/extraction/types'
import { tellsState, withStateAfter } from '@shared/outline/told-documents'
import type { OutlineVolume, WorkflowDocument } from '@shared/outline/types'
import { addedSectionsAlone, findWorkflowDocumentsInForce } from '@shared/outline/workflow-documents'
import { isStandIn } from '@shared/stand-ins/texts'
import { isPlaceholderWorkflowDocument } from '@shared/stand-ins/workflow-documents'
import { nowIso } from '@shared/values'
import {
  normalizeCharacterRelationships,
  normalizeOrganizations,
  normalizeWorldviewEntries,
} from '@shared/workspace/story-records'
import type { CharacterRelationship, ProjectWorkspace, WorldviewEntry } from '@shared/workspace/types'
import { alsoRenamed, deletedMaterialTest, describeTie, isSameTie } from './known-material'
import { mergeOutline } from './merge-outline'
import { byName, byTitle, type Find, inOrder, mergeRecords, withKey } from './merge-records'
import { bindRelationships, createPersonFinder, namesApart, type OpenEnds } from './references'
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

const findTie: Find<CharacterRelationship> = (ties, offered) => ties.findIndex((tie) => isSameTie(tie, offered))

/** A port and the guild that is called after it are two entries. */
const findEntry: Find<WorldviewEntry> = (entries, offered) =>
  entries.findIndex(
    (entry) => byTitle(entry) === byTitle(offered) && (entry.type === offered.type || isStandIn(entry.content)),
  )

interface Known<Entry> {
  find: Find<Entry>
  isDeleted(entry: Entry): boolean
}

/** The list with what it lacks, but for what its author has deleted. */
function mergeWanted<Field extends string, Entry extends Record<Field, string>>(
  held: readonly Entry[],
  offered: readonly Entry[],
  { find, isDeleted }: Known<Entry>,
  fields: readonly Field[],
  complete?: (entry: Entry, sortOrder: number) => Entry,
) {
  const deleted = offered.filter((entry) => find(held, entry) < 0 && isDeleted(entry))
  const wanted = offered.filter((entry) => !deleted.includes(entry))
  return { list: mergeRecords(held, wanted, find, fields, complete), deleted }
}

function mergePeople(held: ProjectWorkspace, result: StoryOpeningResult) {
  const isDeleted = deletionTest('characters', held.assetExtractionState.deleted)
  const named = namesApart(result.characters, result.characterRelationships, held.characters)
  const { list, deleted } = mergeWanted(
    held.characters,
    cloneCharacters(named.filter(byName)),
    { find: personFinder(named), isDeleted: ({ name, tags }) => isDeleted({ name, aliases: aliasesInTags(tags) }) },
    ['role', 'description'],
    inOrder,
  )
  const personNamed = createPersonFinder(list)
  const isGone = (name: string) => !personNamed(name) && isDeleted({ name })
  const ties = result.characterRelationships.filter(({ fromName, toName }) => !isGone(fromName) && !isGone(toName))
  return { characters: list, deleted, ...bindRelationships(ties, list) }
}

/** A file that holds in the volume, also from an earlier one, stays as it is: a copy would switch off what it says. */
function writtenDocument(
  document: WorkflowDocument,
  inForce: readonly WorkflowDocument[],
  offered: string,
  writtenTo: string | undefined,
): WorkflowDocument {
  const isBlank = isPlaceholderWorkflowDocument(document)
  if (tellsState(document) && writtenTo !== undefined)
    return withStateAfter(isBlank ? { ...document, content: `# ${document.title}` } : document, writtenTo, offered)
  const added = isBlank ? '' : addedSectionsAlone(document)
  if (!(isBlank || added) || inForce.some((other) => other !== document)) return document
  const content = [offered, added].filter(Boolean).join('\n\n')
  return content === document.content ? document : { ...document, content, updatedAt: nowIso() }
}

/** `writtenTo` is the last chapter that has a text. */
function mergeDocuments(
  outlineVolumes: OutlineVolume[],
  volumeId: string,
  { workflowDocuments: offered }: StoryOpeningResult,
  writtenTo: string | undefined,
): OutlineVolume[] {
  const inForce = findWorkflowDocumentsInForce(outlineVolumes, volumeId)
  const update = (document: WorkflowDocument) => {
    const text = offered[document.key]?.trim()
    const holding = inForce.find(([first]) => first?.key === document.key) ?? []
    return text ? writtenDocument(document, holding, text, writtenTo) : document
  }
  return outlineVolumes.map((volume) =>
    volume.id === volumeId ? { ...volume, workflowDocuments: volume.workflowDocuments.map(update) } : volume,
  )
}

export interface MergedOpening {
  workspace: ProjectWorkspace
  counts: OpeningCounts
  openEnds: OpenEnds
  /** What stays away, since the author has deleted it. */
  leftOut: string[]
}

/** The workflow documents, and items without a volume of their own, go to the volume `volumeId`. */
export function mergeStoryOpening(
  held: ProjectWorkspace,
  result: StoryOpeningResult,
  context: ChapterContext,
  volumeId: string,
): MergedOpening {
  const { characters, deleted: people, bound, open } = mergePeople(held, result)
  const { outline, offeredThreads, astray } = mergeOutline(held, result, context, volumeId)
  const known = <Type extends StoryMaterialType>(type: Type, find: Find<ProjectWorkspace[Type][number]>) => ({
    find: alsoRenamed(type, find),
    isDeleted: deletedMaterialTest(type, held.assetExtractionState.deleted),
  })
  const entries = mergeWanted(
    held.worldviewEntries,
    normalizeWorldviewEntries(result.worldviewEntries.filter(byTitle)),
    known('worldviewEntries', findEntry),
    ['type', 'content'],
    inOrder,
  )
  const organizations = mergeWanted(
    held.organizations,
    normalizeOrganizations(result.organizations.filter(byName)),
    known('organizations', withKey(byName)),
    ['type', 'description', 'motto'],
    inOrder,
  )
  const ties = mergeWanted(
    held.characterRelationships,
    normalizeCharacterRelationships(bound),
    known('characterRelationships', findTie),
    ['type', 'description'],
  )
  const threads = mergeWanted(held.plotThreads, offeredThreads, known('plotThreads', withKey(byTitle)), ['description'])
  const merged = {
    worldviewEntries: entries.list,
    characters,
    organizations: organizations.list,
    characterRelationships: ties.list,
    ...outline,
    plotThreads: threads.list,
  }
  const writtenTo = chaptersOfBook(merged.chapters).findLast((chapter) => hasWrittenContent(chapter, context))?.title
  const outlineVolumes = mergeDocuments(merged.outlineVolumes, volumeId, result, writtenTo)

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
  return {
    workspace: { ...held, ...merged, outlineVolumes },
    counts,
    openEnds: { relationships: open, outlineItems: astray },
    leftOut: [
      ...[...people, ...organizations.deleted].map(({ name }) => name),
      ...ties.deleted.map((tie) => describeTie(tie, characters)),
      ...[...entries.deleted, ...threads.deleted].map(({ title }) => title),
    ],
  }
}

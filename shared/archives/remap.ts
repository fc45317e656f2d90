// The records of an archive, rewritten for the project that receives them.

import { copyDocument } from '@shared/copies/document'
import {
  assetFolderOwner,
  assetPathMove,
  createWorkspaceEntityIdMap,
  type EntityIdMap,
  type MovePath,
  remapCopiedProjectAssetPath,
  remapWorkspaceEntityIds,
  withContentMark,
} from '@shared/copies/remap'
import {
  borrowersOf,
  listAssetPaths,
  remapProjectAssetPathsInSummary,
  remapWorkspaceAssetPaths,
} from '@shared/copies/remap-paths'
import { isManagedImagePath } from '@shared/images/references'
import { withoutSelectedWorks } from '@shared/knowledge/main-style-choices'
import { isLibraryDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { normalizeProjectRecord } from '@shared/projects/normalize'
import { getChapterCharacterCount } from '@shared/text/plain-text'
import { sha256Hex } from '@shared/text/sha256'
import { nowIso, uniqueId } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { absentWorkspace, withSelectedFields } from './fields'
import { isInSelectedFolder } from './files'
import { ALL_COLLECTIONS, matchRecords } from './module-matching'
import type { ModuleSelection } from './modules'
import type { ArchiveRecords } from './types'

// Tells which chapters of two copies of a book are the same, though they have been renamed or renumbered since.

type Traced = Pick<ProjectWorkspace, 'chapters' | 'chapterVersions' | 'aiRuns'>

/** What both copies have kept of a chapter, each with the chapter's id. What several chapters share tells nothing. */
function tracesOf({ chapters, chapterVersions, aiRuns }: Traced): Map<string, string | undefined> {
  const traces = new Map<string, string | undefined>()
  const add = (trace: string, chapterId: string) =>
    traces.set(trace, traces.has(trace) && traces.get(trace) !== chapterId ? undefined : chapterId)
  for (const { chapterId, createdAt, content } of chapterVersions) add(`${createdAt} ${content}`, chapterId)
  for (const { chapterId, startedAt, finishedAt, task } of aiRuns) {
    if (chapterId && finishedAt) add(`${startedAt} ${finishedAt} ${task}`, chapterId)
  }
  for (const { id, content } of chapters) if (getChapterCharacterCount(content) > 0) add(content, id)
  return traces
}

/** Imported id → held id. A chapter that one side has under the id of the other needs no such proof. */
function matchChaptersByTraces(held: Traced, imported: Traced): EntityIdMap {
  const idsOf = ({ chapters }: Traced) => new Set(chapters.map(({ id }) => id))
  const [heldIds, importedIds] = [idsOf(held), idsOf(imported)]
  const heldTraces = tracesOf(held)
  const matches = new Map<string, string>()
  const taken = new Set<string>()
  for (const [trace, id] of tracesOf(imported)) {
    const owner = heldTraces.get(trace)
    if (!id || !owner || matches.has(id) || taken.has(owner)) continue
    if (heldIds.has(id) || importedIds.has(owner) || !importedIds.has(id) || !heldIds.has(owner)) continue
    matches.set(id, owner)
    taken.add(owner)
  }
  return matches
}

/** What the target of an overwrite holds. */
export type HeldRecords = Pick<ArchiveRecords, 'workspace' | 'knowledgeDocuments'>

export interface RemappedArchive extends ArchiveRecords {
  /** Where a project file of the archive goes; nothing for an unsafe name and for a file of another module. */
  placeOf(entryName: string): string | undefined
}

const isOwnDocument = (document: KnowledgeDocument, { project, referenceWorks }: ArchiveRecords) =>
  document.projectId === project.id && !isLibraryDocument(document, referenceWorks)

/**
 * What the target holds keeps its id, so that what hangs on it stays too. Another copy of the same book has ids of its
 * own: there a chapter's past tells, and names and titles.
 */
function createImportIdMap(archive: ArchiveRecords, targetId: string, held?: HeldRecords): Map<string, string> {
  const prefixesOf = ({ workspace, knowledgeDocuments }: HeldRecords) =>
    new Map([
      ...knowledgeDocuments.map(({ id }) => [id, 'knowledge'] as const),
      ...createWorkspaceEntityIdMap(workspace, (prefix) => prefix),
    ])
  const knowledgeDocuments = archive.knowledgeDocuments.filter((document) => isOwnDocument(document, archive))
  const heldPrefixes = held && prefixesOf(held)
  const matches =
    held &&
    matchRecords(
      ALL_COLLECTIONS,
      held.workspace,
      archive.workspace,
      matchChaptersByTraces(held.workspace, archive.workspace),
    )
  const pairs = [...prefixesOf({ ...archive, knowledgeDocuments })].map(
    ([id, prefix]) => [id, matches?.get(id) ?? (heldPrefixes?.get(id) === prefix ? id : uniqueId(prefix))] as const,
  )
  return new Map(pairs).set(archive.project.id, targetId)
}

function selectedOf(archive: ArchiveRecords, selected: ModuleSelection): ArchiveRecords {
  const { title, projectKind, selectedReferenceWorkIds } = archive.project
  const referenceWorks = selected.has('referenceWorks') ? archive.referenceWorks : []
  const { autoReceipts: _ofTheOriginal, ...assetExtractionState } = archive.workspace.assetExtractionState
  return {
    project: {
      ...(selected.has('project')
        ? archive.project
        : normalizeProjectRecord({ title, projectKind, lastEdited: nowIso() })),
      selectedReferenceWorkIds: withoutSelectedWorks(
        selectedReferenceWorkIds,
        (id) => !referenceWorks.some((work) => work.id === id),
      ),
    },
    workspace: withSelectedFields({ ...absentWorkspace(), assetExtractionState }, archive.workspace, selected),
    knowledgeDocuments: selected.has('knowledgeDocuments') ? archive.knowledgeDocuments : [],
    referenceWorks,
  }
}

/** What the project has borrowed becomes the target's own: where that lies, nobody may have the lender. */
function moveOfBorrowed(workspace: ProjectWorkspace, paths: Iterable<string>, targetId: string): MovePath {
  const lenders = new Set([...paths].flatMap((path) => assetFolderOwner(path) ?? []))
  const folders = new Map([...lenders].map((lender) => [lender, borrowersOf(workspace, lender)]))
  return (path) => {
    const lender = assetFolderOwner(path)
    if (!lender) return path
    // Files of several lenders can have one name.
    return withContentMark(remapCopiedProjectAssetPath(path, lender, targetId, folders.get(lender)), sha256Hex(path))
  }
}

/** The selected modules alone, with the target's ids and paths. Normalize only afterwards, or voices are dropped. */
export function remapArchiveContent(
  archive: ArchiveRecords,
  targetId: string,
  selected: ModuleSelection,
  held?: HeldRecords,
): RemappedArchive {
  const idMap = createImportIdMap(archive, targetId, held)
  const { project, workspace, knowledgeDocuments, referenceWorks } = selectedOf(archive, selected)
  const storyboardCreative = remapWorkspaceEntityIds(project.storyboardCreative, idMap)
  const formerIds = [...(archive.project.formerIds ?? []), archive.project.id]
  const named = new Set(listAssetPaths(project, workspace))
  const ownWorkspace = remapWorkspaceEntityIds(workspace, idMap)
  const moveOwn = assetPathMove(archive.project.id, targetId, { idMap })
  const moveBorrowed = moveOfBorrowed(ownWorkspace, named, targetId)
  const isOwn = (path: string) => assetFolderOwner(path) === archive.project.id
  const move: MovePath = (path) => (isOwn(path) ? moveOwn : moveBorrowed)(path)
  return {
    project: remapProjectAssetPathsInSummary({ ...project, id: targetId, formerIds, storyboardCreative }, move),
    workspace: remapWorkspaceAssetPaths(ownWorkspace, targetId, move),
    knowledgeDocuments: knowledgeDocuments.map((document) =>
      isOwnDocument(document, archive) ? copyDocument(document, idMap) : remapWorkspaceEntityIds(document, idMap),
    ),
    referenceWorks,
    placeOf(name) {
      // Ids of the archive and of the target become folder names here, so the result is judged as well.
      const place = move(name)
      if (!isManagedImagePath(name) || !isManagedImagePath(place)) return undefined
      const isWanted = named.has(name) || (isInSelectedFolder(name, selected) && isOwn(name))
      return isWanted ? place : undefined
    },
  }
}

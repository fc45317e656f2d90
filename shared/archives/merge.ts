// How the rewritten records of an archive join the library.
import type { GlobalAssistantSession } from '@shared/assistant/types'
import { applyChange } from '@shared/changes/apply-change'
import { copiesOfReplaced } from '@shared/chapters/conflict-copy'
import { linkNewcomers } from '@shared/chapters/plan-links'
import { versionsOfLostTexts, withoutEmptying } from '@shared/chapters/reimport'
import type { ChapterVersionRecord } from '@shared/chapters/types'
import { isLibraryDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { ProjectRecord } from '@shared/projects/types'
import { nowIso, uniqueBy, uniqueId } from '@shared/values'
import type { ProjectWorkspace, WorkspacePayload } from '@shared/workspace/types'
import { withSelectedFields } from './fields'
import type { ModuleSelection } from './modules'
import type { ArchiveImportMode, ArchiveRecords } from './types'

export const NO_SUCH_TARGET = '目标项目不存在，无法导入归档。'

const PROJECT_MODULE_FIELDS = [
  'title',
  'genre',
  'novelLength',
  'cover',
  'targetPlatform',
  'writingStylePresetId',
  'writingStylePrompt',
  'novelWorkflowStages',
  'projectSkills',
  'chapterAssistantTemplates',
  'coverHistory',
] satisfies (keyof ProjectRecord)[]

function mergeProject(current: ProjectRecord, incoming: ProjectRecord, selected: ModuleSelection): ProjectRecord {
  const fields = [
    ...(selected.has('project') ? PROJECT_MODULE_FIELDS : []),
    ...(selected.has('referenceWorks') ? (['selectedReferenceWorkIds'] as const) : []),
  ]
  if (fields.length === 0) return current
  return { ...current, ...Object.fromEntries(fields.map((field) => [field, incoming[field]])), lastEdited: nowIso() }
}

/** Where two share an id, the first stays. */
const mergeById = <T extends { id: string }>(first: T[], others: T[]) => uniqueBy([...first, ...others], ({ id }) => id)

const isBeginningOf = (one: GlobalAssistantSession, other: GlobalAssistantSession) =>
  one.messages.every(({ content }, index) => content === other.messages[index]?.content)

/** Of a conversation that has gone on in one place, the longer one stays; of one that has gone on in both, both do. */
function mergeConversations(current: GlobalAssistantSession[], archived: GlobalAssistantSession[]) {
  const others = new Map(archived.map((session) => [session.id, session]))
  const sessions = current.flatMap((session) => {
    const other = others.get(session.id)
    if (!other || isBeginningOf(other, session)) return session
    return isBeginningOf(session, other) ? other : [session, { ...other, id: uniqueId('global-assistant-session') }]
  })
  return mergeById(
    sessions,
    archived.filter(({ messages }) => messages.length > 0),
  )
}

/** What tells of the past is only ever added to: versions, runs with the texts that they keep, and conversations. */
function withWholeHistory(current: ProjectWorkspace, merged: ProjectWorkspace): ProjectWorkspace {
  const talk = current.messages.length > 0 ? current : merged
  return {
    ...merged,
    chapterVersions: mergeById(current.chapterVersions, merged.chapterVersions),
    // The log drops its first ones when it is full.
    aiRuns: mergeById(current.aiRuns, merged.aiRuns).sort((a, b) => a.startedAt.localeCompare(b.startedAt)),
    globalAssistantSessions: mergeConversations(current.globalAssistantSessions, merged.globalAssistantSessions),
    activeGlobalAssistantSessionId: talk.activeGlobalAssistantSessionId || current.activeGlobalAssistantSessionId,
    messages: talk.messages,
  }
}

/**
 * The author was asked about `told`, and the files took their time. What a job, a teammate or he himself has made since
 * then he has not given up.
 */
function restored(
  current: ProjectWorkspace,
  incoming: ProjectWorkspace,
  selected: ModuleSelection,
  told = current,
): ProjectWorkspace {
  const change = { base: told, own: withSelectedFields(told, incoming, selected) }
  return applyChange(current, change, { late: 'stands' }).value
}

/** `current` comes with its chapter bodies: a text that is replaced stays as a version. */
function mergeWorkspace(
  current: ProjectWorkspace,
  { workspace: incoming, project: { projectKind } }: ArchiveRecords,
  selected: ModuleSelection,
  told?: ProjectWorkspace,
) {
  const merged = withWholeHistory(current, restored(current, incoming, selected, told))
  const held = new Map(current.chapters.map((chapter) => [chapter.id, chapter]))
  const items = new Set(merged.outlineItems.map(({ id }) => id))
  const usedVolumes = new Set(merged.chapters.map(({ volumeId }) => volumeId))
  const staying = new Set(merged.chapters.map(({ id }) => id))
  const lostTexts: ChapterVersionRecord[] = []
  const chapters = merged.chapters.map((taken) => {
    const archived = items.has(taken.outlineItemId) ? taken : { ...taken, outlineItemId: '' }
    const before = held.get(archived.id)
    if (!before) return archived
    const after = withoutEmptying(before, archived)
    lostTexts.push(...versionsOfLostTexts(before, after, { storedCharacterCount: () => 0 }))
    return after
  })
  const [documents, archived] = [current.chapterParallelDocuments, merged.chapterParallelDocuments]
  const isOfChapter = ({ chapterId }: { chapterId: string }) => staying.has(chapterId)
  const book = {
    ...merged,
    chapters,
    // A volume stays as long as chapters stand in it.
    outlineVolumes: mergeById(
      merged.outlineVolumes,
      [...current.outlineVolumes, ...incoming.outlineVolumes].filter(({ id }) => usedVolumes.has(id)),
    ),
    chapterVersions: [...lostTexts, ...merged.chapterVersions].filter(isOfChapter),
    chapterParallelDocuments: [...mergeById(archived, documents), ...copiesOfReplaced(documents, archived)].filter(
      isOfChapter,
    ),
  }
  if (selected.has('chapters')) return book
  // A plot that comes back alone finds its chapter again.
  const known = new Set(current.outlineItems.map(({ id }) => id))
  return linkNewcomers(book, { projectKind, storedCharacterCount: () => 0 }, (id) => items.has(id) && !known.has(id))
}

function mergeDocuments(library: WorkspacePayload, incoming: ArchiveRecords): KnowledgeDocument[] {
  const targetId = incoming.project.id
  const isReplaced = (document: KnowledgeDocument) =>
    document.projectId === targetId && !isLibraryDocument(document, library.referenceWorks)
  // Filed under a project that was deleted here, a document would never be written.
  const withKnownOwner = (document: KnowledgeDocument): KnowledgeDocument => {
    if (document.projectId === targetId || document.projectId in library.workspaces) return document
    const { projectId: _unknown, ...metadata } = document.metadata
    return { ...document, projectId: '', metadata }
  }
  return mergeById(
    library.knowledgeDocuments.filter((document) => !isReplaced(document)),
    incoming.knowledgeDocuments.map(withKnownOwner),
  )
}

/** `told` is the target as its author was asked about it. */
export function withArchive(
  library: WorkspacePayload,
  incoming: ArchiveRecords,
  mode: ArchiveImportMode,
  selected: ModuleSelection,
  told?: ProjectWorkspace,
): WorkspacePayload {
  const { id } = incoming.project
  const current = library.workspaces[id]
  if (mode === 'overwrite-project' && !current) throw new Error(NO_SUCH_TARGET)
  // Works of one name are told apart by their last edit. Beside its original, a copy begins now.
  const hasTwin = library.projects.some(({ title }) => title === incoming.project.title)
  const projects = current
    ? library.projects.map((held) => (held.id === id ? mergeProject(held, incoming.project, selected) : held))
    : [...library.projects, { ...incoming.project, ...(hasTwin && { lastEdited: nowIso() }) }]
  const workspace = current ? mergeWorkspace(current, incoming, selected, told) : incoming.workspace
  return {
    ...library,
    selectedProjectId: id,
    projects,
    workspaces: { ...library.workspaces, [id]: workspace },
    referenceWorks: mergeById(library.referenceWorks, incoming.referenceWorks),
    ...(selected.has('knowledgeDocuments') && { knowledgeDocuments: mergeDocuments(library, incoming) }),
  }
}

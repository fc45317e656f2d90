import { CONSTRAINT_MARK, isProjectConstraint } from '@shared/knowledge/constraints'
import {
  backfillReferenceWorkFingerprintMetadata,
  createOwnerSearch,
  withoutLostFingerprints,
} from '@shared/knowledge/document-owners'
import { withoutSelectedWorks } from '@shared/knowledge/main-style-choices'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { asRecord, nowIso, trimmedList, trimmedText, uniqueId } from '@shared/values'
import { computed } from 'vue'
import type { StoreCore } from './core'
import { removeById, upsertById } from './core/lists'
import type { ProjectLifecycle } from './projects/lifecycle'

type IncomingKnowledgeDocument = Omit<KnowledgeDocument, CompletedField> &
  Partial<Pick<KnowledgeDocument, CompletedField>>
type CompletedField = 'projectId' | 'metadata' | 'keywords' | 'createdAt' | 'updatedAt'

interface ProjectConstraintFields {
  id?: string
  title: string
  content: string
  summary?: string
  keywords?: string[]
  scope?: string
  weight?: string
  locked?: boolean
}

function completed(document: IncomingKnowledgeDocument): KnowledgeDocument {
  const metadata = asRecord(document.metadata)
  const projectId = trimmedText(document.projectId ?? metadata.projectId)
  const createdAt = document.createdAt || nowIso()
  return {
    ...document,
    projectId,
    metadata: projectId ? { ...metadata, projectId } : metadata,
    keywords: trimmedList(document.keywords),
    createdAt,
    updatedAt: document.updatedAt || createdAt,
  }
}

/** Documents with the same key come from the same source; the empty key names none. */
function sourceKey({ projectId, metadata }: KnowledgeDocument): string {
  const source = [trimmedText(metadata.sourceTitle), trimmedText(metadata.fileName)]
  return (
    trimmedText(metadata.documentKey) || (source.every(Boolean) ? [projectId || 'global', ...source].join('::') : '')
  )
}

function buildConstraint(
  fields: ProjectConstraintFields,
  projectId: string,
  old?: KnowledgeDocument,
): KnowledgeDocument {
  const content = fields.content.trim()
  const now = nowIso()
  return {
    ...CONSTRAINT_MARK,
    id: old?.id ?? uniqueId('constraint'),
    projectId,
    title: fields.title.trim(),
    content,
    summary: fields.summary?.trim() || content.slice(0, 180),
    keywords: trimmedList(fields.keywords, { maxItems: 12 }),
    metadata: {
      ...old?.metadata,
      scope: fields.scope?.trim() || trimmedText(old?.metadata.scope) || 'project',
      weight: fields.weight ?? old?.metadata.weight ?? 'core',
      locked: fields.locked ?? old?.metadata.locked ?? true,
      source: 'global-assistant',
      projectId,
    },
    createdAt: old?.createdAt ?? now,
    updatedAt: now,
  }
}

export type Knowledge = ReturnType<typeof createKnowledge>

/** Knowledge documents and reference works; all projects share one list of each. */
export function createKnowledge(core: StoreCore, { updateProject }: ProjectLifecycle) {
  const { state, workspaces, persistence } = core
  const { knowledgeDocuments, referenceWorks, selectedProjectId } = state

  function setDocuments(documents: KnowledgeDocument[]): void {
    knowledgeDocuments.value = documents
    persistence.schedulePersist('fast')
  }

  function documentsOf(projectId: string, selectedWorkIds: readonly string[] = []): KnowledgeDocument[] {
    if (!projectId) return []
    const ownersOf = createOwnerSearch(referenceWorks.value)
    return knowledgeDocuments.value.filter((document) => {
      if (document.projectId === projectId) return true
      const owners = selectedWorkIds.length > 0 && ownersOf(document)
      return owners && selectedWorkIds.some((id) => owners.has(id))
    })
  }

  const selectedWorkIdsOf = (projectId: string) => workspaces.findProject(projectId)?.selectedReferenceWorkIds
  // On its own, so that typing, which changes the project's word count, does not filter the library again.
  const selectedWorkIds = computed(() => selectedWorkIdsOf(selectedProjectId.value))

  /** The most recently changed first. */
  function getProjectConstraints(projectId: string): KnowledgeDocument[] {
    return documentsOf(projectId)
      .filter(isProjectConstraint)
      .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
  }

  /** An incoming document replaces the stored ones of its id or its source. */
  function mergeKnowledgeDocuments(documents: readonly IncomingKnowledgeDocument[]): void {
    const incoming = new Map(documents.filter(({ id }) => trimmedText(id)).map((entry) => [entry.id, completed(entry)]))
    const sources = new Set([...incoming.values()].map(sourceKey).filter(Boolean))
    const kept = knowledgeDocuments.value.filter((entry) => !incoming.has(entry.id) && !sources.has(sourceKey(entry)))
    setDocuments([...kept, ...incoming.values()])
  }

  /** This also deletes them in the cloud: do not remove an id that a merge is about to bring again. */
  function removeKnowledgeDocuments(documentIds: readonly string[]): void {
    const ids = new Set(trimmedList(documentIds))
    if (ids.size === 0) return
    for (const { id, projectId } of knowledgeDocuments.value) {
      if (ids.has(id))
        persistence.queueExplicitCloudDelete(projectId || selectedProjectId.value, 'knowledge_document', id)
    }
    const removed = knowledgeDocuments.value.filter(({ id }) => ids.has(id))
    setDocuments(knowledgeDocuments.value.filter(({ id }) => !ids.has(id)))
    referenceWorks.value = withoutLostFingerprints(referenceWorks.value, removed, knowledgeDocuments.value)
  }

  function upsertProjectConstraint(fields: ProjectConstraintFields, projectId = selectedProjectId.value): void {
    if (!fields.title.trim() || !fields.content.trim() || !core.requireProject(projectId)) return
    const old = knowledgeDocuments.value.find(({ id }) => id === fields.id?.trim())
    setDocuments(upsertById(knowledgeDocuments.value, buildConstraint(fields, projectId, old)))
  }

  /** Replaces the work as a whole. */
  function upsertReferenceWork(work: ReferenceWork): void {
    // A cloud's answer knows of no fingerprint that was finished after the upload.
    referenceWorks.value = backfillReferenceWorkFingerprintMetadata(
      upsertById(referenceWorks.value, work),
      knowledgeDocuments.value,
    )
    persistence.schedulePersist('fast')
  }

  /** The documents made from the work stay; callers remove them first. One that is not here may be a teammate's. */
  function removeReferenceWork(workId: string): void {
    const id = workId.trim()
    if (!referenceWorks.value.some((work) => work.id === id)) return
    referenceWorks.value = removeById(referenceWorks.value, id)
    for (const project of state.projects.value) {
      persistence.queueExplicitCloudDelete(project.id, 'reference_work', id)
      // A main style that was deleted earlier goes with the last of those that followed it.
      const isGone = (selected: string) =>
        selected === id ||
        (selected === project.selectedReferenceWorkIds[0] && !referenceWorks.value.some((work) => work.id === selected))
      const selectedReferenceWorkIds = withoutSelectedWorks(project.selectedReferenceWorkIds, isGone)
      if (project.selectedReferenceWorkIds.includes(id)) updateProject(project.id, { selectedReferenceWorkIds })
    }
    persistence.schedulePersist('fast')
  }

  return {
    /** The project's own documents and those of the given reference works, by default the ones it has selected. */
    getProjectKnowledgeDocuments: (projectId: string, workIds = selectedWorkIdsOf(projectId)) =>
      documentsOf(projectId, workIds),
    projectKnowledgeDocuments: computed(() => documentsOf(selectedProjectId.value, selectedWorkIds.value)),
    getProjectConstraints,
    projectConstraints: computed(() => getProjectConstraints(selectedProjectId.value)),
    mergeKnowledgeDocuments,
    removeKnowledgeDocuments,
    upsertProjectConstraint,
    upsertReferenceWork,
    removeReferenceWork,
  }
}

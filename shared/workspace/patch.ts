// Records that the host has written by itself, mostly a teammate's, on their way into the workspaces that pages hold.
import { chapterKey } from '@shared/chapters/chapter-key'
import type { WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { inListOrder } from '@shared/cloud-sync/list-order'
import { CARD_LISTS, fileFieldsOf } from '@shared/images/file-fields'
import { storedImageReferences } from '@shared/images/patch-image-list'
import type { ImageEntityType } from '@shared/images/types'
import { normalizeStoredKnowledgeDocuments } from '@shared/knowledge/documents'
import { normalizeReferenceWorks } from '@shared/knowledge/reference-works'
import { normalizeCoverWorkbenchHistory } from '@shared/projects/cover-history'
import { normalizeProjectRecord } from '@shared/projects/normalize'
import type { ProjectRecord } from '@shared/projects/types'
import { normalizeStoredAppSettings } from '@shared/settings/normalize'
import { asRecord, asText, groupBy, parseIsoTime, recordList, type UnknownRecord } from '@shared/values'
import { normalizeWorkspaceOf } from './payload'
import { filledPicturePrefixes, PICTURE_PREFIXES } from './picture-prefixes'
import type { ProjectWorkspace, WorkspacePayload } from './types'

export type PatchedRecord = Pick<WorkspaceEntityChange, 'op' | 'entityType' | 'entityId' | 'payload' | 'updatedAt'>

export interface NewImages {
  entityType: ImageEntityType
  entityId: string
  imagePaths: string[]
}

export interface PagePatch {
  projectId: string
  /** Each payload is the record as it is stored; a chapter comes without its text. */
  changes: PatchedRecord[]
  /** Counts the patches of this host: a page says up to which one it has taken them. */
  serial?: number
  /** The last payloads of the pages whose changes it goes on from. */
  receipts?: string[]
  /** List name to ids, for the lists that have got records or another order. */
  listOrder?: Record<string, string[]>
  /** By id the character counts of the chapters whose text was written. Pages read the text when they need it. */
  writtenBodies?: Record<string, number>
  /** For pages that do not hold the book. The others see for themselves what is new. */
  newImages?: NewImages[]
  /** What the author must hear of it. */
  notice?: string
}

const LISTS = new Map<string, keyof ProjectWorkspace>(
  Object.entries({
    worldview_entry: 'worldviewEntries',
    ...CARD_LISTS,
    organization: 'organizations',
    character_relationship: 'characterRelationships',
    organization_membership: 'organizationMemberships',
    inspiration_entry: 'inspirationEntries',
    outline_volume: 'outlineVolumes',
    outline_item: 'outlineItems',
    chapter: 'chapters',
    chapter_version: 'chapterVersions',
    chapter_parallel_document: 'chapterParallelDocuments',
    assistant_session: 'globalAssistantSessions',
    plot_thread: 'plotThreads',
    ai_run: 'aiRuns',
  }),
)

/** The lists that belong to no project. */
const LIBRARY_LISTS = {
  knowledge_document: 'knowledgeDocuments',
  reference_work: 'referenceWorks',
  cover_workbench_item: 'coverWorkbenchHistory',
} as const

/** The list of a workspace that holds the records of this type. */
export const listOfEntityType = (entityType: string): keyof ProjectWorkspace | undefined => LISTS.get(entityType)

const typeByList = new Map<string, string>(
  [...LISTS, ...Object.entries(LIBRARY_LISTS)].map(([entityType, list]) => [list, entityType]),
)
export const entityTypeOfList = (list: string): string | undefined => typeByList.get(list)

/** What may travel apart from its record: without it, the record keeps what is held. */
const PARTS_OF: Record<string, readonly string[]> = {
  chapter: ['content', 'humanizedContent', 'assetAssociationOverrides'],
  outline_volume: ['workflowDocuments'],
}

const IMAGE_LISTS = Object.keys(CARD_LISTS)
  .flatMap((type) => fileFieldsOf(type))
  .flatMap(({ at, collection }) => (collection && !at.includes('.') ? at : []))

/** The record with its own times, or with that of the change where one is missing: never with the present time. */
export function stabilizeCloudPatchTimestamps(record: UnknownRecord, updatedAt: string): UnknownRecord {
  const missing = ['createdAt', 'updatedAt'].filter((name) => name in record && !parseIsoTime(record[name]))
  if (missing.length === 0 || !parseIsoTime(updatedAt)) return record
  return { ...record, ...Object.fromEntries(missing.map((name) => [name, updatedAt])) }
}

function arrivedRecord({ payload, updatedAt }: PatchedRecord): UnknownRecord {
  const record = stabilizeCloudPatchTimestamps(asRecord(payload), updatedAt)
  const lists = IMAGE_LISTS.filter((name) => name in record)
  return { ...record, ...Object.fromEntries(lists.map((name) => [name, storedImageReferences(record[name])])) }
}

function withRecords(held: unknown, changes: readonly PatchedRecord[], order: readonly string[] = []): UnknownRecord[] {
  const records = new Map(recordList(held).map((record) => [asText(record.id), record]))
  for (const change of changes) {
    const { op, entityType, entityId } = change
    const held = records.get(entityId)
    const parts = PARTS_OF[entityType] ?? []
    const kept = held && Object.fromEntries(parts.map((name) => [name, held[name]]))
    if (op === 'delete') records.delete(entityId)
    else records.set(entityId, { ...kept, ...arrivedRecord(change) })
  }
  return inListOrder([...records.keys()], order).map((id) => records.get(id)!)
}

const updated = (list: unknown, id: unknown, update: (record: UnknownRecord) => UnknownRecord) =>
  recordList(list).map((record) => (record.id === id ? { ...record, ...update(record) } : record))

/** The types that are no entry of a list: a member of the workspace, or a part of another record. */
const PARTS: Record<string, (workspace: UnknownRecord, change: PatchedRecord) => UnknownRecord> = {
  project(_, { payload }) {
    const record = asRecord(payload)
    const { assetExtractionState } = record
    return { ...filledPicturePrefixes(record), ...(assetExtractionState ? { assetExtractionState } : {}) }
  },
  workspace_settings: (_, { payload }) => asRecord(payload),
  visual_style_profile: (_, { payload }) => ({ visualStyleProfile: payload }),
  fusion_workspace: (_, { payload }) => ({ fusionWorkspace: payload }),
  chapter_asset_association: ({ chapters }, { entityId, payload }) => ({
    chapters: updated(chapters, entityId, () => ({ assetAssociationOverrides: asRecord(payload).overrides })),
  }),
  workflow_document: ({ outlineVolumes }, { entityId, payload }) => {
    const end = entityId.lastIndexOf(':')
    const [volumeId, key] = [entityId.slice(0, end), entityId.slice(end + 1)]
    return {
      outlineVolumes: updated(outlineVolumes, volumeId, ({ workflowDocuments }) => ({
        workflowDocuments: [...recordList(workflowDocuments).filter((document) => document.key !== key), payload],
      })),
    }
  },
}

/** What a patch says beside the records of its book, for whoever has got that book with the patch in it. */
export function shelfPartOf({ writtenBodies: _, changes, listOrder = {}, ...patch }: PagePatch): PagePatch {
  const lists: string[] = Object.values(LIBRARY_LISTS)
  const ofShelf = changes.flatMap((change) => {
    if (change.entityType !== 'project')
      return change.entityType === 'app_settings' || change.entityType in LIBRARY_LISTS ? [change] : []
    const ofBook = ['assetExtractionState', ...PICTURE_PREFIXES]
    const members = Object.entries(asRecord(change.payload)).filter(([name]) => !ofBook.includes(name))
    return [{ ...change, payload: Object.fromEntries(members) }]
  })
  return {
    ...patch,
    changes: ofShelf,
    listOrder: Object.fromEntries(Object.entries(listOrder).filter(([list]) => lists.includes(list))),
  }
}

/** The payload with the records of a patch in it. Both sides use it, so that host and page go on from the same. */
export function withPagePatch(payload: WorkspacePayload, patch: PagePatch): WorkspacePayload {
  const { projectId, changes, listOrder = {} } = patch
  const byType = groupBy(changes, ({ entityType }) => entityType)
  const ofType = (type: string) => byType.get(type) ?? []

  const projectChange = ofType('project').at(-1)
  const projects = projectChange?.payload
    ? withRecords(payload.projects, [projectChange]).map(normalizeProjectRecord)
    : payload.projects
  const project = projects.find(({ id }) => id === projectId)
  if (!project) return payload

  function patchedBook(held: ProjectWorkspace, owner: ProjectRecord): ProjectWorkspace {
    let workspace: UnknownRecord = { ...held }
    for (const [type, list] of LISTS) {
      const order = listOrder[list]
      if (byType.has(type) || order) workspace[list] = withRecords(workspace[list], ofType(type), order)
    }
    for (const change of changes) workspace = { ...workspace, ...PARTS[change.entityType]?.(workspace, change) }
    return normalizeWorkspaceOf(owner, workspace)
  }

  const held = payload.workspaces[projectId]
  const ofLibrary = (type: keyof typeof LIBRARY_LISTS, normalize: (records: UnknownRecord[]) => unknown) => {
    const list = LIBRARY_LISTS[type]
    return byType.has(type) && { [list]: normalize(withRecords(payload[list], ofType(type), listOrder[list])) }
  }
  const { theme, appSettings } = asRecord(ofType('app_settings').at(-1)?.payload)
  return {
    ...payload,
    projects,
    // Of a book that the payload does not hold, the patch brings only what stands beside it.
    workspaces: held ? { ...payload.workspaces, [projectId]: patchedBook(held, project) } : payload.workspaces,
    ...ofLibrary('knowledge_document', normalizeStoredKnowledgeDocuments),
    ...ofLibrary('reference_work', normalizeReferenceWorks),
    ...ofLibrary('cover_workbench_item', normalizeCoverWorkbenchHistory),
    ...(appSettings !== undefined && { theme: asText(theme), appSettings: normalizeStoredAppSettings(appSettings) }),
  }
}

const chapterKeysOf = ({ workspaces }: WorkspacePayload) =>
  Object.entries(workspaces).flatMap(([projectId, { chapters = [] }]) =>
    chapters.map(({ id }) => chapterKey(projectId, id)),
  )

/** A whole payload, brought up to date. Of a chapter that comes with the patches, only storage has the text. */
export function withPagePatches(payload: WorkspacePayload, patches: readonly PagePatch[]): WorkspacePayload {
  if (patches.length === 0) return payload
  const current = patches.reduce(withPagePatch, payload)
  const known = new Set(chapterKeysOf(payload))
  const arrived = chapterKeysOf(current).filter((key) => !known.has(key))
  const counts = patches.flatMap(({ projectId, writtenBodies = {} }) =>
    Object.entries(writtenBodies).map(([id, count]) => [chapterKey(projectId, id), count]),
  )
  return {
    ...current,
    __coldChapterIds: [...(payload.__coldChapterIds ?? []), ...arrived],
    __chapterWordCounts: { ...payload.__chapterWordCounts, ...Object.fromEntries(counts) },
  }
}

// The cloud keeps a project under the ids and paths of the machine that first stored it. Here they become those of the
// local project, which are the same ones unless somebody has bound two works by hand.
import { hashPayload } from '@main/support/payload-hash'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { referenceWorkCodec } from '@main/workspace/rows/library'
import { projectCodec } from '@main/workspace/rows/projects'
import { selectRow, statement } from '@main/workspace/rows/statements'
import { TABLES } from '@main/workspace/rows/tables'
import { referenceOriginalPath, workOfReferenceOriginal } from '@shared/cloud-sync/asset-paths'
import { localCopyId, payloadRecord, scrubPayload, type WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { CloudProjectRecord } from '@shared/cloud-sync/wire'
import { assetFolderOwner } from '@shared/copies/remap'
import { slashedPath } from '@shared/images/references'
import { asRecord, asText, isRecord, isSameValue, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import type { IsPrivateFile } from '../files/private-files'
import { toDeletedEntity, toEntity } from './model'
import { chapterAssetAssociationPayload } from './stored-records'

type CloudProjectIds = Pick<CloudProjectRecord, 'cloudProjectId' | 'localProjectId'>

const findProjectEntity = (entities: readonly WorkspaceCloudEntity[], ids: readonly string[]) =>
  entities.find(
    ({ entityType, projectId, entityId }) =>
      entityType === 'project' && (ids.includes(projectId) || ids.includes(entityId)),
  )

/** Those of one project in an answer that may hold several. */
export function entitiesForCloudProject(
  { cloudProjectId, localProjectId }: CloudProjectIds,
  entities: readonly WorkspaceCloudEntity[],
): WorkspaceCloudEntity[] {
  const project = findProjectEntity(entities, [localProjectId, cloudProjectId].filter(Boolean))
  const remoteProjectId = localProjectId || project?.projectId || project?.entityId || cloudProjectId
  return entities.filter(({ projectId }) => projectId === remoteProjectId || projectId === cloudProjectId)
}

/** The id that the project has on the machine that stored it. `entities` are those of this project. */
export function remoteLocalProjectId(project: CloudProjectIds, entities: readonly WorkspaceCloudEntity[]): string {
  const entity = entities.find(({ entityType }) => entityType === 'project')
  const stated = entity && trimmedText(payloadRecord(entity)?.id)
  return stated || project.localProjectId.trim() || project.cloudProjectId.trim()
}

/** From the id in the cloud to the one here, for the records that lie in the library of all projects. */
export interface GlobalIdMaps {
  referenceIds: ReadonlyMap<string, string>
  knowledgeIds: ReadonlyMap<string, string>
}

/** Every work that the records name. A project can select one whose own record never comes. */
function namedWorkIds(entities: readonly WorkspaceCloudEntity[]): string[] {
  return entities.flatMap((entity) => {
    const payload = payloadRecord(entity)
    if (entity.entityType === 'project') return trimmedList(payload?.selectedReferenceWorkIds)
    return entity.entityType === 'asset' ? (workOfReferenceOriginal(slashedPath(payload?.localPath)) ?? []) : []
  })
}

/** Whether both are one book of the cloud's library, about which each machine has noted its own. */
function isSameBook(held: unknown, sent: unknown): boolean {
  const { metadata: heldNotes, ...heldContent } = asRecord(held)
  const { metadata: sentNotes, ...sentContent } = asRecord(sent)
  const bookId = trimmedText(asRecord(heldNotes).remoteBookId)
  return (
    bookId !== '' && bookId === trimmedText(asRecord(sentNotes).remoteBookId) && isSameValue(heldContent, sentContent)
  )
}

/**
 * A work or a document whose id something else has taken here gets one of its own, and keeps it: which one follows from
 * the ids and from what the project holds already. Only the author's own projects share a book of the cloud's library
 * with the rest of this machine: a teammate could change it.
 */
export function readGlobalIdMaps(
  db: SqliteDatabase,
  localProjectId: string,
  entities: readonly WorkspaceCloudEntity[],
  isPrivateFile: IsPrivateFile,
  isPersonal = false,
): GlobalIdMaps {
  const project = selectRow(db, TABLES.projects, { id: localProjectId })
  const selected = project ? projectCodec.fromRow(project).selectedReferenceWorkIds : []
  const ownerOfDocument = statement(db, 'SELECT project_id FROM knowledge_documents WHERE id = ?')

  function isWorkTaken({ entityId, payload }: WorkspaceCloudEntity): boolean {
    const row = !selected.includes(entityId) && selectRow(db, TABLES.referenceWorks, { id: entityId })
    if (!row) return false
    const held = scrubPayload(referenceWorkCodec.fromRow(row))
    return !isSameValue(held, payload) && !(isPersonal && isSameBook(held, payload))
  }
  function isDocumentTaken({ entityId }: WorkspaceCloudEntity): boolean {
    const owner = ownerOfDocument.get(entityId)
    return !!owner && cellText(owner.project_id) !== localProjectId
  }
  const mapOf = (type: string, isTaken: (entity: WorkspaceCloudEntity) => boolean, isOurs: (id: string) => boolean) =>
    new Map(
      entities.flatMap((entity) => {
        const own = localCopyId(entity.entityId, localProjectId)
        const isMapped = entity.entityType === type && (isOurs(own) || (!entity.deleted && isTaken(entity)))
        return isMapped ? [[entity.entityId, own] as const] : []
      }),
    )
  const privateWorks = namedWorkIds(entities).flatMap((id) => {
    const own = localCopyId(id, localProjectId)
    return selected.includes(own) || isPrivateFile(referenceOriginalPath(id)) ? [[id, own] as const] : []
  })
  return {
    referenceIds: new Map([...mapOf('reference_work', isWorkTaken, (id) => selected.includes(id)), ...privateWorks]),
    knowledgeIds: mapOf('knowledge_document', isDocumentTaken, (id) => !!ownerOfDocument.get(id)),
  }
}

export interface Localization extends Partial<GlobalIdMaps> {
  localProjectId: string
  remoteProjectId: string
  isPrivateFile?: IsPrivateFile
}

/** A value that is a path in the one project's folder, in the other's. */
export function remapProjectAssetPath(value: unknown, from: string, to: string): unknown {
  if (typeof value !== 'string' || !from || from === to) return value
  const [path, folder] = [slashedPath(value), `assets/projects/${from}/`]
  return path.startsWith(folder) ? `assets/projects/${to}/${path.slice(folder.length)}` : value
}

/** Every path in a record, wherever it stands; some stand as the name of a member. */
function remapAssetPaths(value: unknown, move: (text: unknown) => unknown): unknown {
  if (Array.isArray(value)) return value.map((entry) => remapAssetPaths(entry, move))
  if (!isRecord(value)) return move(value)
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [String(move(key)), remapAssetPaths(member, move)]),
  )
}

export function remapCloudAssetLocalPath(localPath: string, localization: Localization): string {
  const { remoteProjectId, localProjectId, referenceIds } = localization
  const workId = referenceIds?.get(workOfReferenceOriginal(slashedPath(localPath)) ?? '')
  return workId
    ? referenceOriginalPath(workId)
    : asText(remapProjectAssetPath(localPath, remoteProjectId, localProjectId))
}

/** The path in the project's own folder, or none where it cannot be moved there. */
function moveFromPrivate(path: string, localProjectId: string, isPrivateFile: IsPrivateFile): unknown {
  // The text of a work follows the work, which gets an id of its own.
  if (workOfReferenceOriginal(slashedPath(path))) return path
  const own = asText(remapProjectAssetPath(path, assetFolderOwner(path) ?? '', localProjectId))
  return isPrivateFile(own) ? '' : own
}

type Rewrite = (payload: UnknownRecord, localization: Localization, entityId: string) => UnknownRecord

const mapped = (id: unknown, ids: ReadonlyMap<string, string> | undefined) => ids?.get(asText(id)) ?? id

const REWRITES: Record<string, Rewrite> = {
  project: (payload, { localProjectId, referenceIds }) => ({
    ...payload,
    id: localProjectId,
    selectedReferenceWorkIds: trimmedList(payload.selectedReferenceWorkIds).map((id) => mapped(id, referenceIds)),
  }),
  // Blueprint pictures are retired.
  scene_family: (payload) =>
    isRecord(payload.spatialBlueprint)
      ? { ...payload, spatialBlueprint: { ...payload.spatialBlueprint, blueprintImages: [], cleanBlueprintImages: [] } }
      : payload,
  chapter_asset_association: (payload, _, entityId) => ({
    ...chapterAssetAssociationPayload(entityId, payload.overrides, asText(payload.updatedAt)),
  }),
  // Under its old name it would be read as a document of the other work, by every project that uses that.
  knowledge_document: (payload, { localProjectId, referenceIds }, id) => {
    const metadata = asRecord(payload.metadata)
    const referenceWorkId = mapped(metadata.referenceWorkId, referenceIds)
    return {
      ...payload,
      id,
      projectId: localProjectId,
      ...(referenceWorkId !== metadata.referenceWorkId && { metadata: { ...metadata, referenceWorkId } }),
    }
  },
  reference_work: (payload, _, id) => ({ ...payload, id }),
  asset: (payload, localization) => ({
    ...payload,
    projectId: localization.localProjectId,
    localPath: remapCloudAssetLocalPath(asText(payload.localPath), localization),
    // A cover belongs to the project itself.
    entityId:
      payload.entityId === localization.remoteProjectId
        ? localization.localProjectId
        : mapped(payload.entityId, localization.referenceIds),
  }),
}

function localEntityId({ entityType, entityId }: WorkspaceCloudEntity, localization: Localization): string {
  switch (entityType) {
    case 'project':
    case 'fusion_workspace':
    case 'visual_style_profile':
      return localization.localProjectId
    case 'reference_work':
      return localization.referenceIds?.get(entityId) ?? entityId
    case 'knowledge_document':
      return localization.knowledgeIds?.get(entityId) ?? entityId
    default:
      return entityId
  }
}

/** Its hash is that of the local form: keep the cloud's own beside it where that is needed. */
export function localizeCloudEntityForProject(
  entity: WorkspaceCloudEntity,
  localization: Localization,
): WorkspaceCloudEntity {
  const { localProjectId, remoteProjectId, isPrivateFile } = localization
  const { entityType, updatedAt, deleteIntent } = entity
  const identity = { projectId: localProjectId, entityType, entityId: localEntityId(entity, localization), updatedAt }
  if (entity.deleted) return { ...toDeletedEntity(identity), deleteIntent }
  const stored = payloadRecord(entity)
  if (!stored) return { ...entity, ...identity, payloadHash: hashPayload(entity.payload) }
  const move = (text: unknown) =>
    typeof text === 'string' && isPrivateFile?.(text)
      ? moveFromPrivate(text, localProjectId, isPrivateFile)
      : remapProjectAssetPath(text, remoteProjectId, localProjectId)
  const isUnmoved = remoteProjectId === localProjectId && !isPrivateFile
  const payload = isUnmoved ? stored : asRecord(remapAssetPaths(stored, move))
  return toEntity({ ...identity, payload: REWRITES[entityType]?.(payload, localization, identity.entityId) ?? payload })
}

// One record of a project as machine and cloud exchange it. Peers compare the hashes of these payloads, so the rules of
// scrubbing must not change.
import type { WorkspaceImageOperation } from '@shared/images/list-operations'
import { isRecord, nowIso } from '@shared/values'

type DeleteIntent = 'explicit-user-action'

export interface WorkspaceCloudEntity {
  /** The local project, or the one under which the cloud keeps the record, when it has just been pulled. */
  projectId: string
  entityType: string
  entityId: string
  /** Scrubbed; null for a deleted record. */
  payload: unknown
  payloadHash: string
  deleted: boolean
  deleteIntent?: DeleteIntent
  updatedAt: string
  /** The hash in the cloud, when a waiting image operation makes the payload here differ. */
  remotePayloadHash?: string
  imageOperation?: WorkspaceImageOperation
}

export interface WorkspaceEntityChange extends Omit<WorkspaceCloudEntity, 'payload' | 'deleted'> {
  op: 'upsert' | 'delete'
  /** Absent for a deletion. */
  payload?: unknown
}

/** Where something else has the id of a record here, the one that a project brings gets one of its own. */
export const localCopyId = (id: string, projectId: string) => `${id}-${projectId}`
export const isLocalCopyId = (copyId: string, id: string) => copyId.startsWith(localCopyId(id, ''))

const SECRET_OR_CACHE = /apikey|^api_key$|api-key|token|secret|password|authorization|embedding|cache/i
const DATA_URL = /^\s*data:[\w.+/-]*(?:;[^,]*)?,/i
const LOCAL_PATH = /^(?:file:\/\/|[a-zA-Z]:[\\/]|\\\\|\/(?:Users|home|private|var|tmp|Volumes)\/).*$/

/** A text that is wholly one path of this device says nothing elsewhere. Data-relative paths pass. */
export const stripLocalPath = (value: unknown): unknown =>
  typeof value === 'string' && LOCAL_PATH.test(value) ? '' : value

const isDataUrl = (value: unknown) => typeof value === 'string' && DATA_URL.test(value)

function mapMembers(value: object, keep: (key: string) => boolean, map: (member: unknown) => unknown): object {
  const members = Object.entries(value).filter(([key, member]) => member !== undefined && keep(key))
  return Object.fromEntries(members.map(([key, member]) => [key, map(member)]))
}

/** Takes secrets, caches, embedded pictures and paths of this device out of a payload. */
export function scrubPayload(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(scrubPayload)
  if (!isRecord(value)) return stripLocalPath(value)
  return mapMembers(
    value,
    (key) => !SECRET_OR_CACHE.test(key),
    (member) => (isDataUrl(member) ? '' : scrubPayload(member)),
  )
}

const SEMANTICALLY_VOLATILE_KEYS = new Set(['updatedat', 'lastedited'])

/** Without the fields that change when nobody has edited anything. */
export function scrubSemanticVolatileFields(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(scrubSemanticVolatileFields)
  if (!isRecord(value)) return value
  return mapMembers(value, (key) => !SEMANTICALLY_VOLATILE_KEYS.has(key.toLowerCase()), scrubSemanticVolatileFields)
}

const SEMANTICALLY_ORDER_INSENSITIVE_GRAPH_TYPES = new Set(['character', 'scene_family', 'scene_location', 'prop_item'])

/** What of a payload means something: two payloads with equal results are the same record. */
export function semanticPayload(value: unknown, entityType = ''): unknown {
  const scrubbed = scrubSemanticVolatileFields(value)
  if (!isRecord(scrubbed)) return scrubbed
  if (SEMANTICALLY_ORDER_INSENSITIVE_GRAPH_TYPES.has(entityType)) {
    const { sortOrder, ...rest } = scrubbed
    return rest
  }
  if (entityType === 'chapter') {
    const { assetAssociationOverrides, humanizedContent, humanizedFrom, ...rest } = scrubbed
    return humanizedContent === '' ? rest : { ...rest, humanizedContent }
  }
  if (entityType !== 'project') return scrubbed
  return Object.fromEntries(Object.entries(scrubbed).filter(([key]) => key.toLowerCase() !== 'wordcount'))
}

export const payloadRecord = ({ payload }: Pick<WorkspaceCloudEntity, 'payload'>) =>
  isRecord(payload) ? payload : undefined

export const changeTime = (updatedAt: unknown): string => (typeof updatedAt === 'string' && updatedAt) || nowIso()

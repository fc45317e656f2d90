import { CARD_LISTS, listedImages } from '@shared/images/file-fields'
import { normalizeAssetImageValues } from '@shared/images/references'
import { IMAGE_ENTITY_TYPES, type ImageOwner } from '@shared/images/types'
import { asRecord, isOneOf, nowIso, trimmedText } from '@shared/values'
import type { NewImages } from '@shared/workspace/patch'
import type { ProjectWorkspace } from '@shared/workspace/types'

const WORKSPACE_IMAGE_UNREAD_LEDGER_LIMIT = 500

interface UnreadTarget extends ImageOwner {
  scopeId: string
}

interface WorkspaceImageUnreadRecord extends UnreadTarget {
  imagePaths: string[]
  markedAt: string
}

export type WorkspaceImageUnreadLedger = Record<string, WorkspaceImageUnreadRecord>
type ImageOwners = Pick<ProjectWorkspace, 'characters' | 'sceneLocations' | 'sceneFamilies' | 'propItems'>

export function workspaceImageUnreadKey({ scopeId, projectId, entityType, entityId }: UnreadTarget): string {
  return JSON.stringify([scopeId, projectId.trim(), entityType, entityId.trim()])
}

function normalizeRecord(value: unknown): WorkspaceImageUnreadRecord | undefined {
  const stored = asRecord(value)
  const entityType = trimmedText(stored.entityType)
  const texts = {
    scopeId: trimmedText(stored.scopeId),
    projectId: trimmedText(stored.projectId),
    entityId: trimmedText(stored.entityId),
    markedAt: trimmedText(stored.markedAt),
  }
  const imagePaths = normalizeAssetImageValues(stored.imagePaths)
  const isComplete = Object.values(texts).every(Boolean) && imagePaths.length > 0
  if (!isComplete || Number.isNaN(Date.parse(texts.markedAt)) || !isOneOf(entityType, IMAGE_ENTITY_TYPES))
    return undefined
  return { ...texts, entityType, imagePaths }
}

function newest(records: WorkspaceImageUnreadRecord[]): WorkspaceImageUnreadLedger {
  const kept = records
    .sort((a, b) => b.markedAt.localeCompare(a.markedAt))
    .slice(0, WORKSPACE_IMAGE_UNREAD_LEDGER_LIMIT)
  return Object.fromEntries(kept.map((record) => [workspaceImageUnreadKey(record), record]))
}

export function normalizeWorkspaceImageUnreadLedger(value: unknown): WorkspaceImageUnreadLedger {
  return newest(Object.values(asRecord(value)).flatMap((entry) => normalizeRecord(entry) ?? []))
}

/** Answers the ledger itself when the mark is not valid. */
export function markWorkspaceImageUnreadRecord(
  ledger: WorkspaceImageUnreadLedger,
  mark: UnreadTarget & { imagePaths: readonly string[]; markedAt?: string },
): WorkspaceImageUnreadLedger {
  const record = normalizeRecord({ ...mark, markedAt: mark.markedAt ?? nowIso() })
  if (!record) return ledger
  const { [workspaceImageUnreadKey(record)]: earlier, ...others } = ledger
  const imagePaths = [...new Set([...(earlier?.imagePaths ?? []), ...record.imagePaths])]
  return newest([{ ...record, imagePaths }, ...Object.values(others)])
}

/** Answers the ledger itself when no record matches. */
export function withoutUnreadRecords(
  ledger: WorkspaceImageUnreadLedger,
  matches: (record: WorkspaceImageUnreadRecord, key: string) => boolean,
): WorkspaceImageUnreadLedger {
  const kept = Object.entries(ledger).filter(([key, record]) => !matches(record, key))
  return kept.length === Object.keys(ledger).length ? ledger : Object.fromEntries(kept)
}

export function workspaceImageEntityOwnsAnyPath(owners: ImageOwners, mark: NewImages): boolean {
  const card = owners[CARD_LISTS[mark.entityType]].find(({ id }) => id === mark.entityId)
  return listedImages(mark.entityType, card).some((path) => mark.imagePaths.includes(path))
}

export function collectWorkspaceImageAdditions(previous: ImageOwners, next: ImageOwners): NewImages[] {
  return IMAGE_ENTITY_TYPES.flatMap((entityType) => {
    const before = new Map(previous[CARD_LISTS[entityType]].map((card) => [card.id, card]))
    return next[CARD_LISTS[entityType]].flatMap((card) => {
      const known = new Set(listedImages(entityType, before.get(card.id)))
      const imagePaths = listedImages(entityType, card).filter((path) => !known.has(path))
      return imagePaths.length > 0 ? [{ entityType, entityId: card.id, imagePaths }] : []
    })
  })
}

// A lost answer does not tell whether the project was made. What the browser notes here keeps it from being made twice.

import { asRecord, parseJson, trimmedText } from '@shared/values'
import type { LegacyImportState } from '@shared/web-edition/archive-migration'
import { isSha256 } from './hash-archive'

/** Names the note of a space, and the lock under which it is changed. */
export const legacyImportKey = (tenantId: string) => `vq-web-legacy-archive-import:${encodeURIComponent(tenantId)}`

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0

/** Whatever is not understood counts as an import that may have succeeded. */
function readState(stored: string): LegacyImportState {
  const { status, projectId, ...fields } = asRecord(parseJson(stored))
  const actorScope = trimmedText(fields.actorScope)
  const actor = actorScope ? { actorScope } : {}
  if (status === 'succeeded' && trimmedText(projectId)) return { status, projectId: trimmedText(projectId), ...actor }
  if (status !== 'pending') return { status: 'pending' }
  const { fileSize, fileLastModified, fileSha256 } = fields
  const clientRequestId = trimmedText(fields.clientRequestId)
  const fileName = trimmedText(fields.fileName)
  return {
    status,
    ...actor,
    ...(clientRequestId && { clientRequestId }),
    ...(fileName && { fileName }),
    ...(isCount(fileSize) && { fileSize }),
    ...(isCount(fileLastModified) && { fileLastModified }),
    ...(isSha256(fileSha256) && { fileSha256 }),
  }
}

/** Throws when the browser does not let the page read. */
export function readLegacyImport(tenantId: string): LegacyImportState {
  const stored = typeof window === 'undefined' ? null : localStorage.getItem(legacyImportKey(tenantId))
  return stored ? readState(stored) : { status: 'none' }
}

/** Answers whether it is stored. */
export function writeLegacyImport(tenantId: string, state: LegacyImportState): boolean {
  if (typeof window === 'undefined') return state.status === 'none'
  try {
    if (state.status === 'none') localStorage.removeItem(legacyImportKey(tenantId))
    else localStorage.setItem(legacyImportKey(tenantId), JSON.stringify(state))
    return true
  } catch {
    return false
  }
}

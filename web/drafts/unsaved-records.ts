// Characters, outlines and all else but texts that were changed while the backend was away. They lie in page storage, which
// a page can still write when it ends, and the next load brings them on.
import { applyChange } from '@shared/changes/apply-change'
import { overwrittenTexts } from '@shared/changes/overwritten-texts'
import type { Change, ContestedField } from '@shared/changes/types'
import { asRecord, errorMessage, isRecord, isSameValue, parseJson } from '@shared/values'
import type { Works, WorkspacePayload } from '@shared/workspace/types'
import type { DraftIdentity } from '../core/identity'
import { PAGE_ID } from '../core/requests'

const KEY_PREFIX = 'plotvane:unsaved-records:'
const ownKey = KEY_PREFIX + PAGE_ID

export function stageRecords(identity: DraftIdentity | undefined, change: Change<Works> | undefined): void {
  try {
    if (identity && change) localStorage.setItem(ownKey, JSON.stringify({ identity, change }))
    else localStorage.removeItem(ownKey)
  } catch (error) {
    console.error('[web] unsaved records cannot be put aside:', errorMessage(error))
  }
}

function isChange(value: unknown): value is Change<Works> {
  const { base, own } = asRecord(value)
  return isRecord(base) && isRecord(own)
}

const waitingFor = (identity: DraftIdentity) =>
  Object.keys(localStorage)
    .filter((key) => key.startsWith(KEY_PREFIX))
    .flatMap((key) => {
      const stored = asRecord(parseJson(localStorage.getItem(key)))
      return isSameValue(stored.identity, identity) && isChange(stored.change) ? [{ key, change: stored.change }] : []
    })

/** The books in which something was put aside for this author. Over a payload without them, it would be lost. */
export const booksWithUnsavedRecords = (identity: DraftIdentity): string[] =>
  waitingFor(identity).flatMap(({ change: { base, own } }) => Object.keys({ ...base.workspaces, ...own.workspaces }))

/** The payload with what was put aside for this author. Until `save` has taken that, it waits on. */
export async function withUnsavedRecords(
  identity: DraftIdentity,
  payload: WorkspacePayload,
  save: (payload: WorkspacePayload) => Promise<boolean>,
): Promise<WorkspacePayload> {
  const waiting = waitingFor(identity)
  if (waiting.length === 0) return payload
  // What was saved elsewhere meanwhile stands. The backend keeps what had been written here in the same place.
  const lost: ContestedField[] = []
  const merged = waiting.reduce((now, { change }) => {
    const { value, contested } = applyChange(now, change, { late: 'yields' })
    lost.push(...contested.map((field) => ({ ...field, now: field.own })))
    return value
  }, payload)
  const texts = overwrittenTexts(lost, merged, []).filter(({ projectId }) => merged.workspaces[projectId])
  if (!(await save(texts.length > 0 ? { ...merged, __overwrittenTexts: texts } : merged))) return payload
  for (const { key } of waiting) localStorage.removeItem(key)
  return merged
}

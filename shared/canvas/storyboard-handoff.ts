// How the studio leaves a storyboard for the canvas page of the browser edition, which runs in another tab. That page
// reads these names, so they stay.
import { asRecord, parseJson, uniqueBy } from '../values'
import type { CanvasStoryboardRequest } from './requests'
import type { CanvasChapterScope } from './scope-storage'

export const CANVAS_CHANNEL_NAME = 'vq-cloud-canvas-v7'
export const MAX_STORYBOARD_TEXT = 500_000
export const STORYBOARD_HANDOFF_TTL = 600_000

/** What is announced on the channel between the tabs. */
interface CanvasStoryboardMessage extends CanvasStoryboardRequest {
  type: 'inject-storyboard'
  /** Those of a sender who has cut the text already. */
  shots?: unknown[]
}

export interface CanvasStoryboardHandoff extends CanvasStoryboardMessage {
  handoffId: string
  /** In milliseconds since 1970. */
  expiresAt: number
}

/** The part of a page's storage that is used here. */
export interface HandoffStorage {
  readonly length: number
  key(index: number): string | null
  getItem(key: string): string | null
  setItem(key: string, value: string): void
  removeItem(key: string): void
}

const ANY_HANDOFF = `${CANVAS_CHANNEL_NAME}:storyboard:`

export const storyboardHandoffPrefix = (projectId: string, chapterId: string) =>
  `${ANY_HANDOFF}${encodeURIComponent(projectId)}:${encodeURIComponent(chapterId)}:`

const keysOf = (storage: HandoffStorage) =>
  Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '')

function isExpired(record: string | null, now: number): boolean {
  const { expiresAt } = asRecord(parseJson(record))
  return typeof expiresAt === 'number' && expiresAt < now
}

/** Each can be a megabyte, and nobody else clears them away. */
function dropExpiredHandoffs(storage: HandoffStorage, now: number): void {
  for (const key of keysOf(storage)) {
    if (key.startsWith(ANY_HANDOFF) && isExpired(storage.getItem(key), now)) storage.removeItem(key)
  }
}

/** Leaves the storyboard in the page's storage for ten minutes. */
export function queueCanvasStoryboardImport(
  storage: HandoffStorage,
  message: CanvasStoryboardMessage,
  handoffId: string,
): void {
  if (message.text.length > MAX_STORYBOARD_TEXT) {
    const error = new Error('分镜导入超出大小限制（500,000 字符）')
    throw Object.assign(error, { code: 'STORYBOARD_TOO_LARGE' })
  }
  const now = Date.now()
  dropExpiredHandoffs(storage, now)
  const record: CanvasStoryboardHandoff = { ...message, handoffId, expiresAt: now + STORYBOARD_HANDOFF_TTL }
  storage.setItem(storyboardHandoffPrefix(message.projectId, message.chapterId) + handoffId, JSON.stringify(record))
}

/** What was left for the canvas of an episode, the newest first. Whatever the backend has by now is cleared away. */
export function readCanvasHandoffs(
  storage: HandoffStorage,
  { projectId, chapterId }: CanvasChapterScope,
  storedDocuments: readonly string[],
): CanvasStoryboardHandoff[] {
  dropExpiredHandoffs(storage, Date.now())
  const prefix = storyboardHandoffPrefix(projectId, chapterId)
  const records = keysOf(storage).flatMap((key) => {
    const record = key.startsWith(prefix) ? asRecord(parseJson(storage.getItem(key))) : {}
    const { documentId, text, expiresAt } = record
    if (typeof documentId !== 'string' || typeof text !== 'string' || typeof expiresAt !== 'number') return []
    if (!storedDocuments.includes(documentId)) return [record as unknown as CanvasStoryboardHandoff]
    storage.removeItem(key)
    return []
  })
  return uniqueBy(
    records.sort((a, b) => b.expiresAt - a.expiresAt),
    ({ documentId }) => documentId,
  )
}

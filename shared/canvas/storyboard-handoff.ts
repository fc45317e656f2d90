// How the studio leaves a storyboard for the canvas page of the browser edition, which runs in another tab. That page
// reads these names, so they stay.
import { asRecord, parseJson } from '../values'
import type { CanvasStoryboardRequest } from './requests'

export const CANVAS_CHANNEL_NAME = 'vq-cloud-canvas-v7'
export const MAX_STORYBOARD_TEXT = 500_000
export const STORYBOARD_HANDOFF_TTL = 600_000

/** What is announced on the channel between the tabs. */
export interface CanvasStoryboardMessage extends CanvasStoryboardRequest {
  type: 'inject-storyboard'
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

/** Pages without a secure origin have no UUIDs. */
export const makeOperationId = () =>
  globalThis.crypto?.randomUUID?.() ?? `canvas-${Date.now()}-${Math.random().toString(36).slice(2)}`

function isExpired(record: string | null, now: number): boolean {
  const { expiresAt } = asRecord(parseJson(record))
  return typeof expiresAt === 'number' && expiresAt < now
}

/** Each can be a megabyte, and nobody else clears them away. */
function dropExpiredHandoffs(storage: HandoffStorage, now: number): void {
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '')
  for (const key of keys) {
    if (key.startsWith(ANY_HANDOFF) && isExpired(storage.getItem(key), now)) storage.removeItem(key)
  }
}

/** Leaves the storyboard in the page's storage for ten minutes, and answers what to announce. */
export function queueCanvasStoryboardImport<Message extends CanvasStoryboardMessage>(
  storage: HandoffStorage,
  message: Message,
  handoffId = makeOperationId(),
): Message & { handoffId: string } {
  if (message.text.length > MAX_STORYBOARD_TEXT) {
    const error = new Error('分镜导入超出大小限制（500,000 字符）')
    throw Object.assign(error, { code: 'STORYBOARD_TOO_LARGE' })
  }
  const now = Date.now()
  dropExpiredHandoffs(storage, now)
  const queued = { ...message, handoffId }
  const record: CanvasStoryboardHandoff = { ...queued, expiresAt: now + STORYBOARD_HANDOFF_TTL }
  storage.setItem(storyboardHandoffPrefix(message.projectId, message.chapterId) + handoffId, JSON.stringify(record))
  return queued
}

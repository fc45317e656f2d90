/*
 * Follows storyboards from being queued to being read, over an in-memory storage and a faked
 * clock. The steps build on each other: what one leaves in the storage is what the next reads or
 * clears.
 */
import { expect, it, vi } from 'vitest'
import {
  type HandoffStorage,
  MAX_STORYBOARD_TEXT,
  queueCanvasStoryboardImport,
  readCanvasHandoffs,
  STORYBOARD_HANDOFF_TTL,
} from './storyboard-handoff'

function openStorage() {
  const records = new Map<string, string>()
  const storage: HandoffStorage = {
    get length() {
      return records.size
    },
    // A real page storage also answers `null` for an index past its end.
    key: (index) => [...records.keys()][index] ?? null,
    getItem: (key) => records.get(key) ?? null,
    setItem: (key, value) => void records.set(key, value),
    removeItem: (key) => void records.delete(key),
  }
  return { records, storage }
}

it('leaves a storyboard for the canvas of its episode, until the backend has it or its time is over', () => {
  vi.useFakeTimers({ now: 1000 })
  const { records, storage } = openStorage()
  const scope = { projectId: 'p:1', chapterId: 'c1' }
  const leave = (documentId: string, text: string, handoffId: string) =>
    queueCanvasStoryboardImport(storage, { type: 'inject-storyboard', ...scope, documentId, text }, handoffId)
  const texts = (stored: string[]) => readCanvasHandoffs(storage, scope, stored).map(({ text }) => text)

  leave('d1', '旧', 'a')
  vi.setSystemTime(2000)
  leave('d1', '新', 'b')
  leave('d2', '另一份', 'c')
  // The colon of `p:1` is encoded, so it can't be taken for the one between the ids.
  expect([...records.keys()]).toContain('vq-cloud-canvas-v7:storyboard:p%3A1:c1:a')
  expect(texts([])).toEqual(['新', '另一份'])
  expect(readCanvasHandoffs(storage, { ...scope, chapterId: 'c2' }, [])).toEqual([])
  expect(texts(['d2'])).toEqual(['新'])
  expect(() => leave('d1', '镜'.repeat(MAX_STORYBOARD_TEXT + 1), 'd')).toThrow('分镜导入超出大小限制（500,000 字符）')
  // The newest of the old records expires at 2000 + 600,000, one millisecond before this, so
  // queueing `d3` clears them all.
  vi.setSystemTime(2001 + STORYBOARD_HANDOFF_TTL)
  leave('d3', '最新', 'e')
  expect(records.size).toBe(1)
  vi.useRealTimers()
})

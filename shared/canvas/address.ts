import type { CanvasChapterScope } from './scope-storage'

/** Where the browser edition has its canvas page. */
export const CLOUD_CANVAS_PATH = '/canvas/'

export function cloudCanvasAddress({ projectId, chapterId }: CanvasChapterScope, more: Record<string, string> = {}) {
  return `${CLOUD_CANVAS_PATH}?${new URLSearchParams({ projectId, chapterId, ...more })}`
}

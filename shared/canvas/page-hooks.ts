import type { CanvasAssetReference } from './asset-reference'

/** What the host hands the canvas page with an automatic storyboard. */
export interface CanvasStoryboardImport {
  requestId: string
  /** The video shots, as the backend read them out of the storyboard. */
  videos: unknown[]
  source: { projectId: string; chapterId: string; documentId: string }
  episodeAssets: CanvasAssetReference[]
}

export interface CanvasImportResult {
  /** How many video cards were made. */
  count: number
  assetCount: number
  warnings: string[]
}

/** What the canvas page offers the host on its window object. */
export interface CanvasPageHooks {
  __VQ_CANVAS_SAVE__?: {
    /**
     * `hold` says that the window is about to close. `unsaved` are the contents of boards, by chapter: a new backend
     * takes them when the page's own has ended.
     */
    flush(options: { hold: boolean }): Promise<{ saved: boolean; unsaved?: unknown[] }>
  }
  __VQ_STORYBOARD_VIDEO_IMPORT__?: {
    ready(): boolean
    inject(payload: CanvasStoryboardImport): Promise<CanvasImportResult>
  }
}

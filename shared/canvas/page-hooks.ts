import type { Renamed } from '../chapters/source-mark'
import type { CanvasAssetReference } from './asset-reference'

/** Whom and what one segment of a storyboard shows. */
export interface CanvasStoryboardSegment {
  video: number
  /** The ids of the characters, those without a picture too, and the names of people who have no card. */
  people: string[]
  /** One for each character, scene and prop. */
  pictures: CanvasAssetReference[]
  /** It shows more than a model takes. */
  isCut?: boolean
  /** Whose look has no picture, as 林晚（婚纱）, so that the usual one was taken. */
  usualLooks?: string[]
  /** What the author should know of the pictures before he pays. */
  pictureNotices?: string[]
  /** The names that several assets bear, so that none was taken. */
  unclear: string[]
  /** The script is newer than the storyboard, and tells this segment otherwise or others. */
  scriptChange?: 'here' | 'elsewhere' | 'gone'
}

/** What the project says of a storyboard's cards. */
export interface CanvasStoryboardContext {
  /** The video shots, as they are read out of the storyboard. */
  videos?: unknown[]
  /** Absent where the storyboard leaves it open. */
  ratio?: string
  /** Of each segment, in seconds. A segment can name its own. */
  duration?: number
  segments?: CanvasStoryboardSegment[]
  renamed?: Renamed
}

/** What the host hands the canvas page with an automatic storyboard. */
export interface CanvasStoryboardImport extends CanvasStoryboardContext {
  requestId: string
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

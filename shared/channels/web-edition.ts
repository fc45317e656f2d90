import type { CanvasStoryboardRequest } from '@shared/canvas/requests'

/** What only the browser edition has. On the desktop these members read as absent. */
export interface WebEditionApi {
  platform: 'web'
  fetchAnnouncements(): Promise<{ success: boolean; data: unknown[]; error?: string }>
  /** Stores a storyboard for the canvas page. `status` is 0 when the backend did not answer. */
  importCanvasStoryboard(
    request: CanvasStoryboardRequest,
  ): Promise<{ success: boolean; status: number; error?: string }>
}

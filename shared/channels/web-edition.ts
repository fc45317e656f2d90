import type { ChapterMutation } from '../mutations/types'

/** What only the browser edition has. On the desktop these members read as absent. */
export interface WebEditionApi {
  platform: 'web'
  /** Puts the text of a change aside in the browser, before that is sent. Settles when it is written. */
  stageChapterDraft(mutation: ChapterMutation): Promise<void>
  fetchAnnouncements(): Promise<{ success: boolean; data: unknown[]; error?: string }>
}

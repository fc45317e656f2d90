// The checks and repairs of storyboards that run in the background of this window.
import { shallowReactive } from 'vue'

export interface SoftCheckRun {
  documentId: string
  projectId: string
  /** A repair of one issue. */
  repairingIssueId?: string
  /** A repair of one video segment. */
  repairingSegmentVideo?: number
  /** Settles when the run has ended. */
  done: Promise<void>
  cancel(): void
}

export const softCheckRunKey = (projectId: string, documentId: string) => `${projectId}:${documentId}`

export const activeSoftCheckRuns = shallowReactive(new Map<string, SoftCheckRun>())

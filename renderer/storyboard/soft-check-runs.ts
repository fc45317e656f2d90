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

/** Also of its entry in the list of AI tasks, and of its requests. */
export const softCheckRunKey = (projectId: string, documentId: string) =>
  `storyboard-soft-check:${projectId}:${documentId}`

export const activeSoftCheckRuns = shallowReactive(new Map<string, SoftCheckRun>())

import type { PlanAExecutionMode, PlanAJob } from '../external-jobs/types'

/** A file that the backend keeps for jobs on the authors' own machines. */
export interface JobMedium {
  mediaId: string
  mimeType: string
}

/** Where a page reads it. Players may ask for pieces. */
export const jobMediumAddress = (projectId: string, mediaId: string) =>
  `/api/vq-web/media/${mediaId}?${new URLSearchParams({ projectId })}`

/** What a page wants to have run for a node of the canvas. */
export interface ExternalJobNode {
  projectId: string
  nodeId: string
  executionMode: PlanAExecutionMode
  toolKind: string
}

export type ExternalJobClaim = Pick<PlanAJob, 'jobId' | 'leaseUntil'> & { fencingToken: string; operationId: string }

/** The newest job of a node. While its lease lasts, some machine is at work on it. */
export interface ExternalJobState {
  jobId: string
  state: 'open' | 'committed' | 'cancelled'
  leaseUntil: string
  /** What it was committed with. */
  medium?: JobMedium
}

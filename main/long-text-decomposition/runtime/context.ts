import type { Fetch } from '@main/ai/model/request-rewrite'
import type { Gate } from '@shared/async/gate'
import type { LongTextAccess, LongTextJobSummary } from '@shared/long-text-decomposition/records'
import type { LongTextStoreCall } from '../store/api'
import type { LongTextSkillLoader } from '../utility/skill-loader'

export interface RuntimeSources {
  store: LongTextStoreCall
  /** The way to the model, through the host. */
  fetchFor(job: LongTextJobSummary, model: string): Fetch
  loadSkills: LongTextSkillLoader
}

/** What the pumps and attempts of all jobs share. Whatever must survive is in the store. */
export interface RuntimeContext extends RuntimeSources {
  /** One for each model request that may be open. */
  slots: Gate
  report(job: LongTextJobSummary): void
}

/** As many requests as the host relays at once, over all jobs. */
export const CONCURRENCY = 5

/** What the attempts of one job share. */
export interface JobContext extends RuntimeContext {
  /** A request was sent, and its reply came to no end, or the model did nothing but talk. */
  noteBrokenOff(isTalk: boolean): void
  /** The line or the model goes on so. Each request more may be paid for in vain. */
  isCutOff(): boolean
  whyCutOff(): string
}

export const accessOf = ({ projectId, id }: LongTextJobSummary): LongTextAccess => ({ projectId, jobId: id })

/** By its stored status, which outlives the process that ran it. */
export const isUnderWay = ({ status }: LongTextJobSummary): boolean =>
  status === 'running' || status === 'queued' || status === 'pausing'

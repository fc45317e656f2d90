export interface VideoOrder {
  projectId: string
  /** Who repeats it gets the same task. */
  clientRequestId: string
  line: string
  model: string
  prompt: string
  /** In seconds. */
  duration: number
  ratio: string
  resolution: string
  generateAudio: boolean
  references: { kind: string; url: string }[]
  /** What is to be done to the referenced video; nothing where a new one is made. */
  operation?: string
}

export interface VideoTask extends VideoOrder {
  id: string
  accountId: string
  status: 'queued' | 'processing' | 'completed' | 'failed' | 'cancelled'
  createdAt: string
  completedAt?: string
  /** How many videos it has made. */
  outputs: number
  errorMessage?: string
  /** The order at the author's model; empty while it is on its way there. */
  modelJobId?: string
  /** The service that has it. No other knows of it. */
  modelOrigin?: string
}

/** What was paid for can't be had with the settings as they are: the task waits for the start after they were mended. */
export class AwaitsSettings extends Error {}

export const isUnfinished = ({ status }: VideoTask) => status === 'queued' || status === 'processing'

/** Reads a reference by the address that the order names. */
export type ReadReference = (address: string) => Promise<Buffer | undefined>

/** The empty id stands for an order on its way, none for no order. */
export type KeepJob = (job: Pick<VideoTask, 'modelJobId' | 'modelOrigin'>) => Promise<void>

export interface Filmer {
  /** Who makes the videos, as the catalog tells it. */
  name: string
  /**
   * Answers an MP4 file. `keepJob` is told of the order at a model before anything else happens to it, so that a
   * task which is filmed again after a restart asks for that order and places no second one.
   */
  film(task: VideoTask, keepJob: KeepJob, signal: AbortSignal): Promise<Buffer>
  close?(): Promise<void>
}

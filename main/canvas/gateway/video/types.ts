import type { VideoOutputIdentity } from './output-paths'

export interface VideoOutputPlace {
  outputRoot: string
  ffprobe: string
}

export interface ManagedSeedanceOutputResult {
  /** As the canvas records it: relative, beginning with "output/". */
  localPath: string
  mimeType: 'video/mp4'
  byteLength: number
}

export interface ManagedSeedanceOutputProgress {
  phase: 'queued' | 'downloading' | 'validating'
  receivedBytes: number
  totalBytes?: number
}

export interface ManagedSeedanceOutputState extends VideoOutputIdentity, VideoOutputPlace {
  localPath: string
  /** The latest address in the cloud. It expires. */
  sourceUrl: string
  status: 'pending' | 'succeeded' | 'failed'
  progress: ManagedSeedanceOutputProgress
  result?: ManagedSeedanceOutputResult
}

export interface ManagedSeedancePersistRequest extends VideoOutputIdentity, VideoOutputPlace {
  sourceUrl: string
  onProgress?(progress: ManagedSeedanceOutputProgress): void
}

export type PersistManagedSeedanceOutput = (
  request: ManagedSeedancePersistRequest,
) => Promise<ManagedSeedanceOutputResult>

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

export interface ManagedSeedanceOutputState extends Partial<VideoOutputPlace> {
  taskId: string
  line: string
  outputIndex: number
  localPath: string
  /** The latest address in the cloud. It expires. */
  sourceUrl: string
  status: 'pending' | 'succeeded' | 'failed'
  progress: ManagedSeedanceOutputProgress
  result?: ManagedSeedanceOutputResult
  error?: unknown
}

export interface ManagedSeedancePersistRequest extends Partial<VideoOutputPlace> {
  taskId: string
  line: string
  sourceUrl: string
  outputIndex?: number
  onProgress?(progress: ManagedSeedanceOutputProgress): void
}

export type PersistManagedSeedanceOutput = (
  request: ManagedSeedancePersistRequest,
) => Promise<ManagedSeedanceOutputResult>

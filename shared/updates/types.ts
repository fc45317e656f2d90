export interface ReleaseEvent {
  status: 'available' | 'not-available' | 'downloaded'
  currentVersion: string
  latestVersion: string
  releaseName: string
  /** Markdown. */
  releaseNotes: string
  releaseDate: string
}

interface DownloadEvent {
  status: 'downloading'
  currentVersion: string
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
}

export type UpdateEventPayload =
  | { status: 'idle' | 'checking'; currentVersion: string }
  | ReleaseEvent
  | DownloadEvent
  | { status: 'error'; currentVersion: string; error: string }

export interface UpdateCheckResult {
  hasUpdate: boolean
  currentVersion: string
  latestVersion: string
  releaseTitle: string
  releaseNotes: string
  releaseUrl: string
  publishedAt: string
  assets: never[]
  status: UpdateEventPayload['status']
}

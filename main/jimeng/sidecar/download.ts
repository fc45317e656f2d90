import { notBuilt } from './not-built'

/** Fetches a finished image and answers its path. */
export const downloadOutput: (url: string, outputDir: string, filename: string) => Promise<string> = notBuilt

export class JimengVideoDownloadError extends Error {
  override readonly name = 'JimengVideoDownloadError'

  constructor(
    message: string,
    /** Fetching the same video again may succeed. */
    readonly retryable: boolean,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export interface VideoDownloadOptions {
  signal?: AbortSignal
  /** For each attempt. */
  timeoutMs?: number
  fetch?: typeof fetch
  validateStream?(path: string): Promise<void>
  retryDelayMs?: number
}

/** Fetches a finished video, checks it and answers the path of its `result.mp4`. */
export const downloadJimengVideoOutput: (
  url: string,
  outputDir: string,
  options?: VideoDownloadOptions,
) => Promise<string> = notBuilt

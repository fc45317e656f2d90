import type { UnknownRecord } from '@shared/values'
import { notBuilt } from './not-built'

export interface ProbeOptions {
  ffprobePath?: string
  timeoutMs?: number
}

/** What ffprobe prints of the file. */
export const probeMediaWithFfprobe: (path: string, options?: ProbeOptions) => Promise<UnknownRecord> = notBuilt

/** Throws for a result that is no usable medium. */
export const validateProbeResult: (probe: unknown, isAvifStill: boolean) => void = notBuilt

export const hasAvifFileBrand: (path: string, probe: unknown) => Promise<boolean> = notBuilt

export const mimeFromProbe: (probe: unknown) => string = notBuilt

/** Rejects with "Bundled ffprobe is missing from the pinned canvas runtime". */
export const resolveBundledFfprobePath: () => Promise<string> = notBuilt

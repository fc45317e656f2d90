import { lstat } from 'node:fs/promises'
import { unlessMissing } from '@main/support/missing'
import type { UnknownRecord } from '@shared/values'
import { hasAvifFileBrand, mimeFromProbe, validateProbeResult } from './media-probe'

export interface VerifiedOutput {
  size: number
  sha256: string
  mimeType: string
}

interface OutputChecks {
  maxOutputBytes: number
  ffprobe(path: string): Promise<UnknownRecord>
  sha256(path: string): Promise<string>
}

/** An executor may be wrong about its own output, so the file itself is looked at. */
export async function verifyOutput(path: string, checks: OutputChecks): Promise<VerifiedOutput> {
  const file = await unlessMissing(lstat(path))
  if (!file?.isFile() || !file.size) throw new Error('Local output is missing or empty')
  if (file.size > checks.maxOutputBytes) throw new Error('Local output exceeds the configured size limit')
  const probe = await checks.ffprobe(path)
  const isAvif = await hasAvifFileBrand(path, probe)
  validateProbeResult(probe, isAvif)
  return {
    size: file.size,
    sha256: await checks.sha256(path),
    mimeType: isAvif ? 'image/avif' : mimeFromProbe(probe),
  }
}

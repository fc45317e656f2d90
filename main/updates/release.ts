import type { UpdateInfo } from '@desktop/types'
import type { ReleaseEvent } from '@shared/updates/types'

function parseVersion(version: string) {
  const [, release = '', preview = ''] = /^v?([^-+]*)(?:-([^+]*))?/.exec(version.trim()) ?? []
  return { release, preview }
}

const byNumbers = new Intl.Collator('en', { numeric: true }).compare

/** 1.10.0 is newer than 1.9.0, and a release newer than its previews. */
export function isNewerVersion(offered: string, running: string): boolean {
  const [a, b] = [parseVersion(offered), parseVersion(running)]
  const releaseOrder = byNumbers(a.release, b.release)
  if (releaseOrder) return releaseOrder > 0
  return a.preview && b.preview ? byNumbers(a.preview, b.preview) > 0 : Boolean(b.preview)
}

function normalizeReleaseNotes(notes: UpdateInfo['releaseNotes']): string {
  if (!Array.isArray(notes)) return typeof notes === 'string' ? notes : ''
  const joined = (parts: unknown[], separator: string) => parts.filter(Boolean).join(separator)
  const sections = notes.map((entry) =>
    typeof entry === 'string' ? entry : joined([entry.version && `### ${entry.version}`, entry.note], '\n'),
  )
  return joined(sections, '\n\n')
}

export function updateInfoPayload(
  status: ReleaseEvent['status'],
  info: UpdateInfo,
  currentVersion: string,
): ReleaseEvent {
  return {
    status,
    currentVersion,
    latestVersion: info.version,
    releaseName: info.releaseName ?? '',
    releaseNotes: normalizeReleaseNotes(info.releaseNotes),
    releaseDate: info.releaseDate ?? '',
  }
}

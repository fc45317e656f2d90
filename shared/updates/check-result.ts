import type { ReleaseEvent, UpdateCheckResult, UpdateEventPayload } from './types'

export function isReleaseEvent(event: UpdateEventPayload): event is ReleaseEvent {
  return 'latestVersion' in event
}

export function resultFromEvent(event: UpdateEventPayload): UpdateCheckResult {
  const { status, currentVersion } = event
  const release = isReleaseEvent(event) ? event : undefined
  return {
    hasUpdate: status === 'available' || status === 'downloaded',
    currentVersion,
    latestVersion: release?.latestVersion || currentVersion,
    releaseTitle: release?.releaseName ?? '',
    releaseNotes: release?.releaseNotes ?? '',
    releaseUrl: '',
    publishedAt: release?.releaseDate ?? '',
    assets: [],
    status,
  }
}

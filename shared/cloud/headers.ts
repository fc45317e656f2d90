import { withWholeCharacters } from '@shared/text/plain-text'

export const WORKSPACE_CLOUD_SYNC_PROTOCOL_HEADER = 'x-vq-workspace-sync-protocol'
export const WORKSPACE_CLOUD_SYNC_PROTOCOL_VERSION = 2

const FITS_INTO_A_HEADER = /^[\x20-\x7e\x80-\xff]+$/

/** Tells the cloud which project to bill. What a header cannot carry gives no headers, not a failed request. */
export function billingProjectHeaders(projectId: string, title = ''): Record<string, string> {
  const id = projectId.trim()
  if (!FITS_INTO_A_HEADER.test(id) || /[\r\n\0]/.test(title)) return {}
  const name = [...withWholeCharacters(title)].slice(0, 100).join('')
  return {
    'x-vq-billing-project-id': id.slice(0, 128),
    ...(name && { 'x-vq-billing-project-name': encodeURIComponent(name) }),
  }
}

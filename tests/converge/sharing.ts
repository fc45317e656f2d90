// How a work comes into the cloud, and from there to the other studios.
import type { Machine } from './machines'
import type { Work } from './records'

async function findPreview(studio: Machine, { projectId, ownerType }: Work) {
  const previews = await studio.call('getWorkspaceCloudProjectPreviews', { ownerType })
  if (!previews.success) throw new Error(previews.error)
  return previews.result.projects.find(({ title }) => title === projectId)
}

async function share(studio: Machine, { projectId, ownerType }: Work): Promise<void> {
  const imported = await studio.call('importLocalCloudProject', { projectId, userConfirmed: true, ownerType })
  if (!imported.success) throw new Error(imported.error)
}

async function open(studio: Machine, cloudProjectId: string, { ownerType }: Work): Promise<void> {
  const opened = await studio.call('pullWorkspaceCloudProject', { cloudProjectId, ownerType })
  if (!opened.success) throw new Error(opened.error)
}

/**
 * Binds the studio to the work: the one that holds it puts it into the cloud, and the others open it. Does nothing when
 * that has been done, or when there is nothing to open yet.
 */
export async function takePart(studio: Machine, work: Work): Promise<void> {
  const { projectId, ownerType } = work
  const isHere = studio.query('SELECT id FROM projects WHERE id = ?', projectId).length > 0
  const preview = await findPreview(studio, work)
  if (preview?.isBound || !(preview || isHere)) return
  if (isHere) await share(studio, work)
  else if (preview) await open(studio, preview.cloudProjectId, work)
  if (ownerType === 'team') await studio.call('startWorkspaceCloudRealtime', { projectId })
}

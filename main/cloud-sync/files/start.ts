import { createFileDigests } from '@main/support/file-digests'
import { createGate } from '@shared/async/gate'
import { uniqueBy } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { listWorkspaceAssetCandidates } from './candidates'
import { createAssetDownloads } from './download'
import { createAssetUploads } from './upload'

const MAX_PARALLEL_DOWNLOADS = 4

export type CloudFiles = ReturnType<typeof createCloudFiles>

/** The ways of a project's files to the cloud and back. */
export function createCloudFiles(context: Pick<CloudSyncContext, 'client' | 'cloud' | 'workspace'>) {
  const { workspace } = context
  const digestOf = createFileDigests()
  const uploads = createAssetUploads(context, digestOf)
  const downloads = createAssetDownloads(context, uploads, digestOf)

  return {
    ...uploads,
    ...downloads,
    /** Before a project is copied or exported: what cannot be had is left out, as it is without a cloud. */
    async bringProjectFiles(projectId: string, signal?: AbortSignal): Promise<void> {
      const files = listWorkspaceAssetCandidates(await workspace.ensureWorkspaceDb(), projectId)
      const gate = createGate(MAX_PARALLEL_DOWNLOADS)
      const bring = (localPath: string) =>
        gate.run(() => downloads.ensureWorkspaceCloudAssetFreshByLocalPath(localPath), signal).catch(() => undefined)
      await Promise.all(uniqueBy(files, ({ localPath }) => localPath).map(({ localPath }) => bring(localPath)))
      signal?.throwIfAborted()
    },
  }
}

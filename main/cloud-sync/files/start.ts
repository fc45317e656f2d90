import { createFileDigests } from '@main/support/file-digests'
import { createGate } from '@shared/async/gate'
import { isAllowedCloudAssetLocalPath } from '@shared/cloud-sync/asset-paths'
import type { WorkspaceAssetCandidate } from '@shared/cloud-sync/wire'
import { uniqueBy } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { dataFileExists, isOptionalFile, listWorkspaceAssetCandidates } from './candidates'
import { createAssetDownloads } from './download'
import { shownNamesOfFiles } from './shown-names'
import { createAssetUploads } from './upload'

const MAX_PARALLEL_DOWNLOADS = 4

/** The ways of a project's files to the cloud and back. */
export function startCloudFiles(context: Pick<CloudSyncContext, 'client' | 'cloud' | 'workspace'>) {
  const { workspace } = context
  const digestOf = createFileDigests()
  const uploads = createAssetUploads(context, digestOf)
  const downloads = createAssetDownloads(context, uploads, digestOf)

  /** Answers what only the cloud could have, by the names of the cards that show it. */
  async function bringProjectFiles(projectId: string, signal?: AbortSignal): Promise<string[]> {
    const db = await workspace.ensureWorkspaceDb()
    const files = uniqueBy(listWorkspaceAssetCandidates(db, projectId), ({ localPath }) => localPath)
    const gate = createGate(MAX_PARALLEL_DOWNLOADS)
    const failed = new Set<string>()
    const bring = ({ localPath }: WorkspaceAssetCandidate) =>
      gate
        .run(() => downloads.ensureWorkspaceCloudAssetFreshByLocalPath(localPath), signal)
        .catch(() => failed.add(localPath))
    await Promise.all(files.map(bring))
    signal?.throwIfAborted()
    if (!readWorkspaceCloudProjectBinding(db, projectId)) return []

    const isHere = dataFileExists(workspace.dataDirectory)
    const missing = files.filter(
      ({ kind, localPath }) => !isHere(localPath) && (!isOptionalFile(kind) || failed.has(localPath)),
    )
    return shownNamesOfFiles(db, projectId, missing)
  }

  workspace.steps.add('cloud-files', {
    beforeFileRead: async (path) =>
      isAllowedCloudAssetLocalPath(path) && downloads.ensureWorkspaceCloudAssetFreshByLocalPath(path),
    beforeProjectFilesRead: bringProjectFiles,
  })

  return { ...uploads, ...downloads }
}

import type { Dialogs } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { asRecord, errorMessage, parseJson, type UnknownRecord } from '@shared/values'
import { createVideoAnalysisClient, type VideoAnalysisCloud } from './client'
import { statPickedVideoFile, VIDEO_EXTENSIONS } from './picked-file'

interface VideoAnalysisDeps {
  channels: HostChannels
  dialogs: Pick<Dialogs, 'openFiles'>
  cloud: VideoAnalysisCloud
}

const PICK_OPTIONS = {
  title: '选择视频文件',
  multiple: true,
  filters: [
    { name: '视频文件', extensions: VIDEO_EXTENSIONS },
    { name: '所有文件', extensions: ['*'] },
  ],
}

export function registerVideoAnalysisChannels({ channels, dialogs, cloud }: VideoAnalysisDeps): void {
  const client = createVideoAnalysisClient(cloud)
  const withRequest =
    <Result>(operation: (request: UnknownRecord) => Promise<Result>) =>
    async (text: unknown) =>
      ({ success: true, result: await operation(asRecord(parseJson(text))) }) as const

  channels.handle('pickVideoFiles', async () => {
    const paths = await dialogs.openFiles(PICK_OPTIONS)
    if (paths.length === 0) return { success: false, canceled: true, files: [] }
    const checked = await Promise.allSettled(paths.map(statPickedVideoFile))
    const files = checked.flatMap((one) => (one.status === 'fulfilled' ? one.value : []))
    if (files.length === paths.length) return { success: true, canceled: false, files }
    // All at once: the author would pick a whole season anew for each of them.
    const faults = checked.flatMap((one) => (one.status === 'rejected' ? errorMessage(one.reason) : []))
    return { success: false, canceled: false, error: faults.join('\n'), files: [] }
  })

  channels.handle('createVideoAnalysisUploads', withRequest(client.createAndUploadVideoAnalysisFiles))
  channels.handle('listVideoAnalysisArchives', withRequest(client.listVideoAnalysisArchives))
  channels.handle('createVideoAnalysisArchive', withRequest(client.createVideoAnalysisArchive))
  channels.handle('renameVideoAnalysisArchive', withRequest(client.renameVideoAnalysisArchive))
  channels.handle('deleteVideoAnalysisArchive', withRequest(client.deleteVideoAnalysisArchive))
  channels.handle('submitVideoAnalysisJobs', withRequest(client.submitVideoAnalysisJobs))
  channels.handle('listVideoAnalysisJobs', withRequest(client.listVideoAnalysisJobs))
  channels.handle('cancelVideoAnalysisJob', async (jobId) => ({
    success: true,
    result: await client.cancelVideoAnalysisJob(jobId),
  }))
}

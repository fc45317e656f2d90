import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { toJsonText } from '@shared/channels/video-analysis'
import { aPayload } from '@shared/testing/builders'
import { withStudio } from '../harness/studio'
import { watchMemory } from './memory'
import type { Figure } from './table'

const MEBIBYTES = 512

export async function measureVideos(): Promise<Figure[]> {
  if (process.platform !== 'linux') return []
  return withStudio({ workspace: aPayload() }, async (studio) => {
    const path = join(studio.filesDir, '第1集.mp4')
    writeFileSync(path, '')
    truncateSync(path, MEBIBYTES * 2 ** 20)
    const picked = await studio.chooseFiles([path], () => studio.call('pickVideoFiles', undefined))
    const rises = { host: watchMemory(studio.hostPid ?? 0), 'local cloud': watchMemory(process.pid) }
    const answer = await studio.call('createVideoAnalysisUploads', toJsonText({ files: picked.files ?? [] }))
    if (!answer.success) throw new Error(answer.error)
    return Object.entries(rises).map(([name, rise]) => ({
      name: `Memory that the ${name} takes for a video's upload`,
      value: rise(),
      unit: 'MiB',
      reference: MEBIBYTES,
      against: 'in the video',
      atMost: 0.25,
    }))
  })
}

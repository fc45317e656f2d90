import { sha256Of } from '@main/support/file-digests'
import { isVideoLineId } from '@shared/canvas/video/lines'
import { MANAGED_SEEDANCE_OUTPUT_ROUTE } from '../paths'
import type { VideoTaskIdentity } from './task-identity'

export interface VideoOutputIdentity extends VideoTaskIdentity {
  /** From 0. */
  outputIndex: number
}

/** The task's id as one segment of a path. Ordinary ids are their own. */
export function managedSeedanceTaskToken(taskId: string): string {
  return /^[A-Za-z\d-]{1,128}$/.test(taskId) ? taskId : `task_${sha256Of(taskId)}`
}

/** How the canvas records the file, wherever the folder of its chapter lies. */
export function managedSeedanceOutputLocalPath({ line, taskId, outputIndex }: VideoOutputIdentity): string {
  if (!isVideoLineId(line)) throw new Error('MANAGED_VIDEO_OUTPUT_LINE_INVALID')
  const name = outputIndex > 0 ? `result-${outputIndex + 1}.mp4` : 'result.mp4'
  return `output/managed-seedance/${line}/${managedSeedanceTaskToken(taskId)}/${name}`
}

/** Where the canvas plays it, also before it lies on this machine. */
export const managedSeedancePlaybackPath = (output: VideoOutputIdentity): string =>
  `/${managedSeedanceOutputLocalPath(output)}`

/** What a playback path stands for when its task's id is its own token. */
export function parsePlaybackPath(path: string): VideoOutputIdentity | undefined {
  const [, line, taskId, number = 1] = MANAGED_SEEDANCE_OUTPUT_ROUTE.exec(path) ?? []
  if (!line || !taskId) return undefined
  return { line: line.toLowerCase(), taskId, outputIndex: Math.max(0, Number(number) - 1) }
}

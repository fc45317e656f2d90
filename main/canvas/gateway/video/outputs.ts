import { openManagedCanvasMediaStream } from '@main/canvas/media-fetch/stream'
import type { ManagedMediaResponse, MediaRequestInit } from '@main/canvas/media-fetch/types'
import { readJson } from '@main/cloud/answers'
import { getErrorMessage } from '@shared/logging/error-message'
import { asRecord, errorMessage, isRecord, trimmedText } from '@shared/values'
import type { GatewayContext } from '../exchange'
import { finishedVideoUrls, videoTaskPath } from './cloud-task'
import { managedSeedanceDownloadFailureMessage } from './failure-message'
import { managedSeedancePlaybackPath, parsePlaybackPath, type VideoOutputIdentity } from './output-paths'
import { MANAGED_SEEDANCE_OUTPUT_MAX_BYTES } from './persist-output'
import { videoTaskKey } from './task-identity'
import type { ManagedSeedanceOutputState, VideoOutputPlace } from './types'

interface PersistOptions {
  /** Where the videos of the chapter go that was open when the canvas asked. */
  place: VideoOutputPlace
  /** Checks a file once more that had arrived. */
  isRetry?: boolean
}

async function persist({ options }: GatewayContext, state: ManagedSeedanceOutputState): Promise<void> {
  const { line, taskId, outputIndex, sourceUrl, outputRoot, ffprobe } = state
  try {
    state.result = await options.persistManagedSeedanceOutput({
      ...{ line, taskId, outputIndex, sourceUrl, outputRoot, ffprobe },
      onProgress: (progress) => {
        state.progress = progress
      },
    })
    state.status = 'succeeded'
  } catch (error) {
    state.status = 'failed'
    const message = `${managedSeedanceDownloadFailureMessage(error, line)} ${getErrorMessage(error)}`
    options.onDiagnostic(`managed seedance local persistence (${line}/${taskId}/${outputIndex}): ${message}`)
  }
}

/** Sees to it that the output comes to this machine, and answers how far that is. What has arrived is not fetched again. */
export function persistManagedSeedanceOutputInBackground(
  gateway: GatewayContext,
  output: VideoOutputIdentity,
  sourceUrl: string,
  { place, isRetry = false }: PersistOptions,
): ManagedSeedanceOutputState {
  const { managedSeedanceOutputsByPath: outputs, managedSeedanceTaskContexts: places } = gateway.memory
  const { line, taskId, outputIndex } = output
  const path = managedSeedancePlaybackPath(output)
  const known = outputs.get(path)
  const hasArrived = known?.status === 'succeeded' && !isRetry
  if (known && (hasArrived || (known.status === 'pending' && known.sourceUrl === sourceUrl))) {
    known.sourceUrl = sourceUrl
    return known
  }
  const { outputRoot, ffprobe } = known ?? places.get(videoTaskKey(output)) ?? place
  const state: ManagedSeedanceOutputState = {
    ...{ line, taskId, outputIndex, sourceUrl, outputRoot, ffprobe },
    localPath: path.slice(1),
    status: 'pending',
    progress: { phase: 'queued', receivedBytes: 0 },
  }
  outputs.set(path, state)
  void persist(gateway, state)
  return state
}

/** The output's address of this moment. */
async function readSourceUrl(
  { options }: GatewayContext,
  { line, taskId, outputIndex }: VideoOutputIdentity,
  reason: 'REFRESH' | 'RECOVERY',
): Promise<string> {
  const response = await options.cloudFetch(videoTaskPath(line, taskId))
  const { success, task } = asRecord(await readJson(response))
  if (response.status === 401) throw new Error('MANAGED_SEEDANCE_PLAYBACK_LOGIN_REQUIRED')
  if (!response.ok || success === false || !isRecord(task)) {
    throw new Error(`MANAGED_SEEDANCE_PLAYBACK_${reason}_HTTP_${response.status}`)
  }
  // A path may name a token instead of an id, which no task has.
  if (reason === 'RECOVERY' && trimmedText(task.id) !== taskId) throw new Error('MANAGED_SEEDANCE_PLAYBACK_NOT_FOUND')
  const sourceUrl = finishedVideoUrls(task)[outputIndex]
  if (!sourceUrl) throw new Error('MANAGED_SEEDANCE_PLAYBACK_NOT_READY')
  return sourceUrl
}

export async function refreshManagedSeedanceOutputSource(
  gateway: GatewayContext,
  state: ManagedSeedanceOutputState,
  isRetry = false,
): Promise<ManagedSeedanceOutputState> {
  const sourceUrl = await readSourceUrl(gateway, state, 'REFRESH')
  return persistManagedSeedanceOutputInBackground(gateway, state, sourceUrl, { place: state, isRetry })
}

/** The output that plays at this path. One that this gateway has not seen yet is looked up in the cloud. */
export function recoverManagedSeedanceOutputFromPath(
  gateway: GatewayContext,
  path: string,
  place: VideoOutputPlace,
): Promise<ManagedSeedanceOutputState> {
  const { managedSeedanceOutputsByPath: outputs, managedSeedanceOutputRecoveriesByPath: recoveries } = gateway.memory

  async function recover(): Promise<ManagedSeedanceOutputState> {
    const known = outputs.get(path)
    if (known) return known
    const output = parsePlaybackPath(path)
    if (!output || managedSeedancePlaybackPath(output) !== path) throw new Error('MANAGED_SEEDANCE_PLAYBACK_NOT_FOUND')
    const sourceUrl = await readSourceUrl(gateway, output, 'RECOVERY')
    return persistManagedSeedanceOutputInBackground(gateway, output, sourceUrl, { place })
  }

  const recovery = recoveries.get(path) ?? recover().finally(() => recoveries.delete(path))
  recoveries.set(path, recovery)
  return recovery
}

/** Plays the output from the cloud. An expired address is renewed once. */
export async function openManagedSeedancePlaybackStream(
  gateway: GatewayContext,
  state: ManagedSeedanceOutputState,
  init: MediaRequestInit,
): Promise<ManagedMediaResponse> {
  const open = ({ sourceUrl }: ManagedSeedanceOutputState) =>
    openManagedCanvasMediaStream(sourceUrl, {
      ...init,
      kind: 'video',
      maxBytes: MANAGED_SEEDANCE_OUTPUT_MAX_BYTES,
      dependencies: gateway.options.managedReferenceDownload,
    })
  try {
    return await open(state)
  } catch (error) {
    if (!/^MANAGED_REFERENCE_HTTP_40[134]$/.test(errorMessage(error))) throw error
    return open(await refreshManagedSeedanceOutputSource(gateway, state))
  }
}

import { errorMessage } from '@shared/values'
import { ensureCredit } from './account'
import { videoAspectRatio } from './aspect-ratio'
import { historyIdOf } from './draft'
import { JimengError } from './error'
import { resolveVideoModelConfig } from './model-tables'
import { submitOmniReferenceVideo } from './omni-reference'
import { pollVideoResult, throwIfCancelled } from './polling'
import { GENERATE_PATH, jimengRequest } from './requests'
import { jimengSettings } from './settings'
import type { GenerationCallbacks, VideoOptions } from './task'
import { uploadFile } from './upload'
import { videoRequestBody } from './video-draft'
import { videoDuration, videoTerms } from './video-terms'

interface GeneratedVideo {
  historyId: string
  url: string
}

async function uploadFrames(options: VideoOptions, sessionId: string): Promise<string[]> {
  const uris: string[] = []
  try {
    for (const path of [options.firstFramePath, options.lastFramePath]) {
      if (path) uris.push((await uploadFile(sessionId, path, options.localMediaAccessToken)).image_uri)
    }
  } catch (error) {
    throw new JimengError('UPLOAD_FAILED', `首帧/尾帧上传失败: ${errorMessage(error)}`, { cause: error })
  }
  return uris.filter(Boolean)
}

async function submitVideo(
  model: string,
  prompt: string,
  options: VideoOptions,
  sessionId: string,
  shouldCancel: GenerationCallbacks['shouldCancel'],
): Promise<string> {
  const config = resolveVideoModelConfig(model)
  const order = {
    ...videoTerms(config, options.resolution),
    prompt,
    ratio: videoAspectRatio(options.ratio, prompt),
    duration: videoDuration(config, options.duration, prompt),
  }
  await ensureCredit(sessionId)
  const data = videoRequestBody(order, await uploadFrames(options, sessionId))
  throwIfCancelled(shouldCancel)
  const { videoDraftVersion, videoWebVersion } = jimengSettings()
  const params = {
    aigc_features: 'app_lip_sync',
    web_version: videoWebVersion,
    da_version: videoDraftVersion,
    web_component_open_flag: 1,
  }
  const historyId = historyIdOf(await jimengRequest('POST', GENERATE_PATH, sessionId, { params, data }))
  if (historyId) return historyId
  throw new JimengError('VIDEO_GENERATION_FAILED', '记录ID不存在')
}

/** Submits once. What the service has taken is waited for and never submitted again. */
export async function generateVideoWithRetry(
  model: string,
  prompt: string,
  options: VideoOptions,
  sessionId: string,
  callbacks: GenerationCallbacks = {},
): Promise<GeneratedVideo> {
  const hasReferences = [options.images, options.videos, options.audios].some((sources) => sources?.length)
  const historyId = hasReferences
    ? await submitOmniReferenceVideo(model, prompt, options, sessionId, callbacks.shouldCancel)
    : await submitVideo(model, prompt, options, sessionId, callbacks.shouldCancel)
  callbacks.onHistoryId?.(historyId)
  return { historyId, url: await pollVideoResult(historyId, sessionId, callbacks) }
}

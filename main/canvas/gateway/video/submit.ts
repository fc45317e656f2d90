import { randomUUID } from 'node:crypto'
import { uploadCanvasMedium } from '@main/canvas/assets/upload'
import { readJson } from '@main/cloud/answers'
import { CLOUD_IDENTIFIER } from '@shared/canvas/errors/node-error'
import {
  normalizeCanvasCharacterVoiceBindings,
  normalizeCanvasMediaRefs,
  resolveCanvasReferenceMediaDisplayName,
} from '@shared/canvas/media-references'
import { asRecord, trimmedText } from '@shared/values'
import { writeJson } from '../answers'
import { readCanvasMediaContext } from '../canvas-origin'
import type { GatewayExchange } from '../exchange'
import { submissionStateAfter, withDetails } from '../failure-details'
import { cloudFailure, videoTasksPath } from './cloud-task'
import { loadSeedanceMedia } from './load-reference'
import { submitMediaKitDirectUpload } from './media-kit'
import { injectManagedSeedanceCharacterVoicePromptReferences } from './prompt'
import type { ManagedVideoRequest } from './request'
import {
  clientRequestPrefixOf,
  prefixedManagedSeedanceTaskId,
  videoClientRequestId,
  videoTaskKey,
} from './task-identity'
import { buildManagedSeedanceUploadPlan, type UploadPlanEntry } from './upload-plan'

interface Submission {
  exchange: GatewayExchange
  managed: ManagedVideoRequest
  clientRequestId: string
  /** Called right before the request that begins, and bills, the task. */
  onOrder(): void
}

async function generateVideo({ exchange, managed, clientRequestId, onOrder }: Submission): Promise<Response> {
  const { gateway, projectId, hungUp } = exchange
  const { line, modelId, media, assetRefs } = managed
  const { cloudFetch } = gateway.options
  const context = readCanvasMediaContext(exchange)
  const { origin } = context
  const images = normalizeCanvasMediaRefs(media.images, origin)
  const audios = normalizeCanvasMediaRefs(media.audios, origin)
  const characterVoiceBindings = normalizeCanvasCharacterVoiceBindings(managed.characterVoiceBindings, origin, {
    images,
    audios,
  })
  const plan = buildManagedSeedanceUploadPlan({
    managed: media,
    origin,
    normalizedImages: images,
    normalizedAudios: audios,
    characterVoiceBindings,
  })

  async function upload({ source, normalizedSource, kind, kindIndex }: UploadPlanEntry) {
    hungUp.throwIfAborted()
    try {
      const maxBytes = managed.maxReferenceBytes
      const medium = await loadSeedanceMedia(source, kind, kindIndex - 1, context, gateway.options, maxBytes)
      const { bytes, mimeType: mime, fileName: name } = medium
      return { kind, url: await uploadCanvasMedium(cloudFetch, projectId, { name, mime, bytes }) }
    } catch (error) {
      const reference = { kind, source: normalizedSource, kindIndex, characterVoiceBindings }
      const label = assetRefs.find(({ url }) => url === source)?.label
      throw withDetails(error, { referenceName: label ?? resolveCanvasReferenceMediaDisplayName(reference) })
    }
  }
  // One after the other: together they can be gigabytes.
  const references: Awaited<ReturnType<typeof upload>>[] = []
  for (const entry of plan.entries) references.push(await upload(entry))

  const { duration, ratio, resolution, generateAudio } = managed
  const task = {
    projectId,
    clientRequestId,
    line,
    model: modelId,
    prompt: injectManagedSeedanceCharacterVoicePromptReferences(managed.prompt, line, plan),
    duration,
    ratio,
    resolution,
    generateAudio,
    references,
    characterVoiceBindings: plan.bindings,
  }
  onOrder()
  const headers = { 'content-type': 'application/json' }
  return cloudFetch(videoTasksPath(line), { method: 'POST', headers, body: JSON.stringify(task) })
}

async function processVideo({ exchange, managed, clientRequestId, onOrder }: Submission): Promise<Response> {
  const { projectId, gateway } = exchange
  const { cloudFetch, uploadFetch, mediaKitStorageSuffix: storageSuffix } = gateway.options
  const [source = ''] = managed.media.videos
  return submitMediaKitDirectUpload({
    media: await loadSeedanceMedia(source, 'video', 0, readCanvasMediaContext(exchange), gateway.options),
    projectId,
    clientRequestId,
    model: managed.modelId,
    operation: managed.operation,
    cloudFetch,
    uploadFetch,
    storageSuffix,
    onOrder,
  })
}

/** Orders the video and answers under which id the canvas can follow it. */
export async function submitManagedSeedance(exchange: GatewayExchange, managed: ManagedVideoRequest): Promise<void> {
  const { gateway, projectId, hungUp, response } = exchange
  const { line } = managed
  const { outputRoot, ffprobe } = gateway.options.getGenerationTaskContext()
  const requestId = CLOUD_IDENTIFIER.test(managed.requestId) ? managed.requestId : randomUUID()
  let hasOrdered = false
  const submission: Submission = {
    exchange,
    managed,
    clientRequestId: videoClientRequestId(clientRequestPrefixOf(line), projectId, requestId),
    // A canvas that has left looks for the task by its request. What was ordered after that look would be lost.
    onOrder() {
      hungUp.throwIfAborted()
      hasOrdered = true
    },
  }

  async function order(): Promise<string> {
    const answer = await (managed.protocol === 'volcengine-mediakit' ? processVideo : generateVideo)(submission)
    const body = asRecord(await readJson(answer))
    const taskId = trimmedText(asRecord(body.task).id)
    if (answer.ok && body.success !== false && taskId) return taskId
    throw cloudFailure(answer, body, '云端没有返回视频任务')
  }
  const taskId = await order().catch((error) => {
    throw withDetails(error, { submissionState: hasOrdered ? submissionStateAfter(error) : 'not-submitted' })
  })
  gateway.memory.managedSeedanceTaskContexts.set(videoTaskKey({ line, taskId }), { outputRoot, ffprobe })
  writeJson(response, 200, { success: true, submitId: prefixedManagedSeedanceTaskId(taskId, line) })
}

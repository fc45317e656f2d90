import { randomUUID } from 'node:crypto'
import { readJson } from '@main/cloud/answers'
import type { SubmissionState } from '@shared/canvas/errors/node-error'
import { isProjectId } from '@shared/projects/id'
import { asRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import { type GatewayExchange, PASS } from '../exchange'
import { type FailureDetails, type GenerationStage, submissionStateAfter, withDetails } from '../failure-details'
import { decodeManagedImageOutputPayload } from './decode'
import { rememberManagedCloudImageDelivery } from './delivery'
import { generationFailureFields } from './failure'
import { resolveAihubCanvasImageModel } from './managed-models'
import { resolveManagedImageMode } from './mode'
import { rememberManagedImageOutput } from './outputs'
import { loadImageReferences } from './references'
import { type ManagedCanvasImageRequest, parseManagedCanvasImageRequest } from './request'
import { CLIENT_TASK_ID, IMAGE_TARGET_TYPE, imageTargetId } from './target'
import { createImageGenerationTrace, imageGenerationReferenceFields } from './trace'

interface ImageOrder {
  exchange: GatewayExchange
  managed: ManagedCanvasImageRequest
  /** The cloud's key of the model. */
  model: string
  clientTaskId: string
  libraryProjectId: string
  onStage(stage: GenerationStage, fields?: UnknownRecord): void
}

async function requestImages(order: ImageOrder): Promise<UnknownRecord> {
  const { exchange, managed, model, clientTaskId, onStage } = order
  const { gateway, projectId, hungUp } = exchange
  const { cloudImages, getManagedModelCatalog } = gateway.options
  const { prompt, size, resolution, aspectRatio, quality, outputFormat, seed, negativePrompt } = managed
  const { maskImageDataUrl } = managed
  const references = managed.imageDataUrls ?? []

  onStage('model-prepare')
  const catalog = await getManagedModelCatalog()
  const imageMode = resolveManagedImageMode(catalog, model, managed.imageMode, references.length)
  onStage('reference-resolve', { imageMode, ...imageGenerationReferenceFields(references) })
  const imageDataUrls = await loadImageReferences(exchange, references)
  onStage('cloud-submit')
  const targetId = imageTargetId(clientTaskId)
  const recoveryContext = { clientTaskId, projectId, targetType: IMAGE_TARGET_TYPE, targetId }
  const request = {
    ...{ prompt, size, resolution, aspectRatio, quality, outputFormat, seed, negativePrompt },
    ...{ imageDataUrls, maskImageDataUrl },
    requestKind: 'canvas_image',
    recoveryContext,
    onAccepted: (cloudTaskId: string) => onStage('cloud-result', { cloudTaskId }),
  }
  return asRecord(await readJson(await cloudImages.duskmereImageGatewayFetch({ imageModel: model }, request, hungUp)))
}

/** Orders the images and answers where the canvas finds them. */
async function generateImages(order: ImageOrder): Promise<UnknownRecord> {
  const { exchange, clientTaskId, libraryProjectId } = order
  const { gateway, projectId } = exchange
  const payload = await requestImages(order)
  const cloudTaskId = trimmedText(asRecord(payload.providerTrace).cloudTaskId)
  const identity = { cloudTaskId, projectId, libraryProjectId, targetId: imageTargetId(clientTaskId) }
  const delivery = rememberManagedCloudImageDelivery(gateway, payload, identity)
  if (delivery) return delivery

  const image = await decodeManagedImageOutputPayload(payload, gateway.options.managedReferenceDownload)
  if (!image) throw new Error('CANVAS_MANAGED_IMAGE_EMPTY')
  const { imageBase64, imageUrl, ...facts } = payload
  const outputs = gateway.memory.managedImageOutputsByPath
  return { ...facts, url: rememberManagedImageOutput(outputs, cloudTaskId || clientTaskId, image) }
}

function submissionStateAt(stage: GenerationStage | undefined, error: unknown): SubmissionState {
  // What the cloud has accepted can be found again, whatever happened to the login or the download since.
  if (stage === 'cloud-result') return 'unknown'
  return stage === 'cloud-submit' ? submissionStateAfter(error) : 'not-submitted'
}

/** Draws images with the managed models. */
export async function submitImage(exchange: GatewayExchange): Promise<unknown> {
  const { gateway, projectId, response } = exchange
  const body = asRecord(await exchange.body.json().catch(() => undefined))
  const managed = parseManagedCanvasImageRequest(body)
  if (!managed) return PASS

  const clientTaskId = CLIENT_TASK_ID.test(trimmedText(body.clientTaskId))
    ? trimmedText(body.clientTaskId)
    : randomUUID()
  const model = resolveAihubCanvasImageModel(managed.canvasModel) ?? managed.canvasModel
  const trace = createImageGenerationTrace((record) => gateway.options.onDiagnostic(JSON.stringify(record)), {
    modelId: model,
    clientTaskId,
    operation: managed.operation,
    storyboardClipId: managed.storyboardClipId,
  })
  let reached: FailureDetails = {}
  try {
    const answer = await generateImages({
      exchange,
      managed,
      model,
      clientTaskId,
      libraryProjectId: isProjectId(body.projectId) ? body.projectId : projectId,
      onStage(generationStage, fields) {
        reached = { ...fields, modelId: model, generationStage }
        trace.stage(generationStage, fields)
      },
    })
    trace.finish()
    writeJson(response, 200, answer)
  } catch (error) {
    const failure = withDetails(error, {
      ...reached,
      submissionState: submissionStateAt(reached.generationStage, error),
    })
    trace.fail(failure)
    const options = { fallbackCode: 'CANVAS_MANAGED_IMAGE_FAILED', fallbackMessage: '图片生成没有完成。' }
    answerFailure(exchange, 'managed image', failure, options, generationFailureFields(failure))
  }
}

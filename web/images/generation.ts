/*
 * Turns the page's picture requests into orders to the image gateway and shapes what comes back. A
 * payload first gets the author's model, then goes out as JSON, or as a form for a retouch, and
 * the answer is reduced to a picture or to image lists. Pictures of an entity take two orders in a
 * row: one draws, the next has the backend file the result. The fence captured at the start goes
 * along with the orders of a call, so that an answer for a session that has ended can be told
 * apart.
 */
import type { GeneratedImageResult } from '@shared/ai/image-generation'
import { ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { ASSET_KINDS, type AssetKind } from '@shared/assets/kinds'
import type { GenerateAssetImageRequest, RedrawnImage } from '@shared/assets/requests'
import type { AnswerOf } from '@shared/channels'
import { tellsOfBalance } from '@shared/cloud/balance'
import { CLOUD_IMAGE_MODEL } from '@shared/settings/cloud-lines'
import { asRecord, isRecord, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { answerTo } from '../core/actions'
import type { WebContext } from '../core/context'
import { orderError } from '../core/lost-orders'
import type { Fence } from '../core/session-scope'
import type { WebMembers } from '../members'
import { failedResult, type VqWebHttpError } from '../transport/http-error'
import { extractImageUrl, usableImageList } from './references'

export const ASSETS = '/api/vq-web/assets'
const GATEWAY = '/api/desktop/tansy-image'
const TOO_MANY_REQUESTS = 429

const FORM_TEXTS = [
  'prompt',
  'size',
  'aspectRatio',
  'quality',
  'outputFormat',
  'projectId',
  'entityType',
  'entityId',
  'sceneId',
  'nineGridShotNumber',
  'model',
  'forcedModelKey',
  'imagePath',
  // By it the author can stop the work.
  'requestId',
  'storeAs',
  'newState',
  'variantId',
]
const FORM_LISTS = ['imagePaths', 'referenceImageDataUrls']
/** What a gateway answers that does not take a retouch in this form. */
const UNSUPPORTED = [400, 404, 415]

/**
 * With the image model of the author's settings. The managed line leaves the choice to the cloud. Whether the writing line
 * does so, which these settings tell as well, says nothing about pictures.
 */
export function withSelectedImageModel(request: object): UnknownRecord {
  // A copy, so that the caller's request stays as it was.
  const fields: UnknownRecord = { ...request }
  const model = trimmedText(asRecord(fields.settings).imageModel)
  // With imageModel 'm1' both model and forcedModelKey become 'm1', whatever the request named.
  // With none, or with the cloud's own, a model named in the request itself stays.
  return model && model !== CLOUD_IMAGE_MODEL ? { ...fields, model, forcedModelKey: model } : fields
}

/**
 * Only the names in the two lists above reach the form; settings, for one, are left out. A new
 * field of a retouch has to be added there, or the gateway will not get it.
 */
function formOf(fields: UnknownRecord): FormData {
  const form = new FormData()
  const add = (name: string, value: unknown) => {
    // A finite number is written out first, so 0 goes as '0' and passes the check for empty text
    // below.
    const text = Number.isFinite(value) ? String(value) : trimmedText(value)
    if (text) form.append(name, text)
  }
  for (const name of FORM_TEXTS) add(name, fields[name])
  for (const name of FORM_LISTS) {
    const list = fields[name]
    // The entries go as repeated fields of one name, in their order, and blank ones are dropped:
    // ['a', ' ', 'b'] gives two fields.
    if (Array.isArray(list)) for (const value of list) add(name, trimmedText(value))
  }
  return form
}

/**
 * Older and newer places of the same value are tried in turn, the task's own before those in its
 * result. An item can come out without a previewUrl; the history drops such items.
 */
function historyItemOf(task: UnknownRecord) {
  const result = asRecord(task.result)
  return {
    id: task.id,
    kind: 'image',
    projectId: task.projectId,
    targetType: task.targetType,
    targetId: task.targetId,
    requestKind: task.requestKind ?? null,
    model: task.model ?? asRecord(result.providerTrace).model,
    createdAt: task.createdAt,
    completedAt: task.finishedAt ?? task.completedAt ?? null,
    previewUrl: task.previewUrl ?? result.previewUrl,
  }
}

/** Pictures that the cloud draws. Those of an entity are stored by the backend as soon as they are made. */
export function createImageGenerationMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, runPicture, captureFence, isFenceValid } = context
  const { ok, failed, failure, staleResult, dataOf, notify } = context

  const projectOf = (fields: UnknownRecord) => (typeof fields.projectId === 'string' ? fields.projectId : undefined)
  const post = (path: string, fields: UnknownRecord, fence: Fence) =>
    request(path, 'POST', fields, projectOf(fields), fence)
  /** For each request of an order: whichever loses the connection, the picture is paid for. */
  const postOrder = async (path: string, fields: UnknownRecord, fence: Fence) => {
    // The data of a failed answer is kept beside the reworded error, since callers still build
    // their own failure from it.
    const answer = await post(path, fields, fence)
    return answer.ok ? answer : failedResult(orderError(answer.error, '图片'), answer.data)
  }
  // Runs the order under the id by which it can be stopped. Something thrown becomes a failed
  // result here, so callers need to look at `ok` alone.
  const postLong = (path: string, fields: UnknownRecord, fence: Fence) =>
    runPicture(trimmedText(fields.requestId ?? fields.clientTaskId), () => postOrder(path, fields, fence)).catch(
      (error) => failedResult(orderError(error, '图片')),
    )

  /** An order that finds the line busy was taken on by nobody, also where the host has not heard of it. */
  function notDrawn(error: VqWebHttpError) {
    // A 429 can also mean that the balance is used up, and then the line is not merely busy. So
    // the message and the details are searched for that before the order counts as untaken.
    const isUntaken =
      error.status === TOO_MANY_REQUESTS && !tellsOfBalance(JSON.stringify([error.message, error.details]))
    // The code is spread last, so it replaces one that `failed` may have set.
    return { ...failed(error), ...(isUntaken && { code: ORDER_STAYS_FREE }) }
  }

  // A good status is not enough: an answer without a usable picture address becomes a failure.
  function imageResult(body: unknown) {
    const answer = asRecord(dataOf(body))
    const dataUrl = extractImageUrl(answer)
    if (!dataUrl) return failed('Image generation returned no image URL')
    const { revisedPrompt, usage, mimeType, stored, sceneName, savedPath } = answer
    return ok({ dataUrl, revisedPrompt, usage, mimeType, stored, sceneName, savedPath } as GeneratedImageResult &
      RedrawnImage)
  }

  // Makes the member for one kind of asset. The picture is drawn first, then its result is sent on
  // with the same fields for the backend to sync.
  const generateFor =
    ({ entityType }: AssetKind) =>
    async (payload: GenerateAssetImageRequest): Promise<AnswerOf<AssetKind['generateMember']>> => {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      // targetType comes after the payload, so the kind of the member wins over one that the
      // payload brings.
      const fields = { ...withSelectedImageModel(payload), targetType: entityType }
      const drawn = await postLong(`${GATEWAY}/generate`, fields, fence)
      if (!drawn.ok) return notDrawn(drawn.error)
      const generated = asRecord(dataOf(drawn.data))
      const synced = await postOrder(ASSETS, { ...fields, action: 'syncGeneratedAssetImage', generated }, fence)
      // Not `notDrawn`: by now the picture has been drawn, so a busy answer to the sync must not
      // mark the order as free.
      if (!synced.ok) return failure(synced)
      const lists = asRecord(dataOf(synced.data))
      // The lists of the sync come first and those of the drawing step only stand in for missing
      // ones. An empty list from the sync is an answer and is kept.
      const images = usableImageList(lists.images ?? generated.images)
      const addedImages = usableImageList(lists.addedImages ?? generated.addedImages)
      // An empty list passes, as it is truthy. Only a missing list, or one with an unusable entry,
      // is undefined and fails.
      if (!images || !addedImages) return failed('Asset image sync returned invalid image lists')
      const { providerTrace } = generated
      return { success: true, images, addedImages, ...(isRecord(providerTrace) && { providerTrace }) }
    }

  // Tries the gateway with a form first. If that does not take the form, the same fields go as
  // JSON to the assets address, with the member's name as the action.
  const redraw =
    (operation: 'edit' | 'upscale', member: 'editGraphAssetImage' | 'upscaleSceneAssetImage') =>
    async (payload: object): Promise<AnswerOf<typeof member>> => {
      const fence = captureFence()
      const fields = withSelectedImageModel(payload)
      return runPicture(trimmedText(fields.requestId), async () => {
        try {
          const body = formOf(fields)
          const options = { method: 'POST', body, projectId: projectOf(fields) }
          return imageResult(await readRawJson(await rawRequest(`${GATEWAY}/${operation}`, options, fence), fence))
        } catch (error) {
          // Only a clear refusal leads on to the second way. A lost connection has no such status,
          // Number gives NaN, and the call ends here, so that a picture perhaps already drawn is
          // not ordered twice.
          if (!UNSUPPORTED.includes(Number(asRecord(error).status)) || !isFenceValid(fence))
            return notDrawn(orderError(error, '图片'))
        }
        const answer = await postOrder(ASSETS, { ...fields, action: member }, fence)
        return answer.ok ? imageResult(answer.data) : failure(answer)
      }).catch(failed)
    }

  return {
    async generateImage(payload) {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      const answer = await postLong(`${GATEWAY}/generate`, withSelectedImageModel(payload), fence)
      return answer.ok ? imageResult(answer.data) : answerTo<'generateImage'>(context, answer)
    },
    generateCharacterAssetImage: generateFor(ASSET_KINDS.character),
    generateSceneAssetImage: generateFor(ASSET_KINDS.scene),
    generatePropAssetImage: generateFor(ASSET_KINDS.prop),

    // Asks for a task instead of a finished picture, so the answer carries a task id and no
    // address.
    async generateCharacterImageBackground(payload) {
      const fence = captureFence()
      const answer = await postOrder(
        `${GATEWAY}/generate`,
        { ...withSelectedImageModel(payload), background: true },
        fence,
      )
      if (!answer.ok) return failure(answer)
      if (!isFenceValid(fence)) return staleResult()
      const data = asRecord(answer.data)
      // The event is told before the call returns, so listeners may hear of the task before the
      // caller has its id.
      if (data.taskEvent) notify('onCharacterImageTaskEvent', data.taskEvent, fence)
      // The id may stand at the top of the answer or inside its result.
      const taskId = trimmedText(data.taskId ?? asRecord(data.result).taskId)
      return { success: true, taskId, deduped: data.deduped === true }
    },

    editGraphAssetImage: redraw('edit', 'editGraphAssetImage'),
    upscaleSceneAssetImage: redraw('upscale', 'upscaleSceneAssetImage'),

    async listCloudMediaHistory(payload) {
      const projectId = trimmedText(asRecord(payload).projectId)
      // Failures carry an empty list too, so the caller can go through `items` without asking
      // first.
      if (!projectId) return { ...context.required('projectId'), items: [] }
      const query = `projectId=${encodeURIComponent(projectId)}&limit=100&includePreview=1`
      const answer = await request(`${GATEWAY}/tasks?${query}`, 'GET', undefined, projectId)
      if (!answer.ok) return { ...failure(answer), items: [] }
      const { items, tasks } = asRecord(dataOf(answer.data))
      // A ready list is passed on as it is. Only bare tasks are converted, and those without a
      // preview are left out.
      const listed = Array.isArray(items)
        ? items
        : recordList(tasks)
            .map(historyItemOf)
            .filter(({ previewUrl }) => previewUrl)
      return { success: true, items: listed } as AnswerOf<'listCloudMediaHistory'>
    },

    async recoverWorkspaceImageTasks() {
      // Without a session there is nothing to ask for, and this counts as a success with zero
      // tasks.
      if (!context.hasAuthenticatedSession()) return { success: true, scanned: 0, recovered: 0, skipped: 0, failed: 0 }
      return answerTo<'recoverWorkspaceImageTasks'>(context, await request(`${GATEWAY}/tasks?mode=recover`))
    },
  } satisfies WebMembers
}

// Sends pictures that an entity holds to the cloud's upscale line.
import { randomUUID } from 'node:crypto'
import { withBillingProject } from '@main/cloud/headers'
import { isFreeToRepeat } from '@main/cloud/images/errors'
import type { ImageGatewayFetch } from '@main/cloud/images/gateway'
import { DEFAULT_IMAGE_FORMAT } from '@main/cloud/images/types'
import { isStoppedByAuthor } from '@main/support/stop-reasons'
import { ORDER_STAYS_FREE } from '@shared/ai/line-faults'
import { ASSET_KINDS, type AssetRecord, assetKindOf } from '@shared/assets/kinds'
import type { RedrawnImage } from '@shared/assets/requests'
import { REQUEST_CHANNELS } from '@shared/channels'
import { isImageDataUrl } from '@shared/images/references'
import { getErrorMessage } from '@shared/logging/error-message'
import { withNewScene } from '@shared/scenes/editing'
import { normalizeStateInstruction, sceneStateVariantFields } from '@shared/scenes/state-variant'
import type { SceneLocationRecord } from '@shared/scenes/types'
import {
  asRecord,
  asText,
  choice,
  isOneOf,
  trimmedList,
  trimmedText,
  type UnknownRecord,
  uniqueTrimmedList,
} from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import {
  assertSceneShotUpscaleResult,
  cropSceneNineGridShotDataUrl,
  INVALID_SHOT_NUMBER,
  isShotNumber,
} from './boards/nine-grid'
import { type AssetContext, nameOfPicture } from './context'
import { assertCharacterLayout, readImageOrder } from './image-order'
import type { AssetTarget } from './image-sets'
import { resolveWorkspaceImageValueToDataUrl } from './image-values'
import { announceEntity } from './rows'
import { saveEntityImage } from './save-channels'
import { assertAmong } from './stored-images'
import { parseCloudImageResponseAsDataUrl } from './upscale-answer'

/** Makes the scene that the picture shows: `source` in the state that the author has put into words. */
async function storeNewState(
  context: AssetContext,
  projectId: string,
  source: SceneLocationRecord,
  state: string,
  dataUrl: string,
): Promise<Required<Pick<RedrawnImage, 'stored' | 'sceneName'>>> {
  const change = (next: (held: ProjectWorkspace) => Partial<ProjectWorkspace>) =>
    context.workspace.rewriteProject(
      projectId,
      (stored) => ({ ...stored, workspace: { ...stored.workspace, ...next(stored.workspace) } }),
      { quiet: true },
    )
  let made = { scene: source, isNew: false }
  await change((held) => {
    const { scene, lists } = withNewScene(held, sceneStateVariantFields(source, state, held.sceneLocations))
    made = { scene, isNew: lists !== undefined }
    return lists ?? {}
  })
  const { scene, isNew } = made
  try {
    const { success: _, ...stored } = await saveEntityImage(context, ASSET_KINDS.scene, {
      projectId,
      sceneId: scene.id,
      dataUrl,
    })
    await announceEntity(context.workspace, { projectId, entityType: 'scene_location', entityId: scene.id })
    return { stored, sceneName: scene.name }
  } catch (error) {
    // Nothing leaves an empty copy.
    if (isNew) {
      await change(({ sceneLocations }) => ({ sceneLocations: sceneLocations.filter(({ id }) => id !== scene.id) }))
    }
    throw error
  }
}

type Order = ReturnType<typeof readImageOrder>
type Send = (prompt: string, imageDataUrls: string[]) => Promise<RedrawnImage>
type Redraw = (context: AssetContext, order: Order, fields: UnknownRecord, send: Send) => Promise<RedrawnImage>

function shotPrompt(shot: number, wish: string): string {
  const [row, column] = [Math.ceil(shot / 3), ((shot - 1) % 3) + 1]
  return [
    `输入图片已经由桌面端从九宫格第 ${row} 行第 ${column} 列（镜 ${shot}）确定性裁出；当前输入只有这一张单镜头图片。`,
    '只对这一个镜头做高清放大，严格保持它的构图、主体、空间关系、风格和细节。',
    '禁止还原九宫格，禁止输出拼图、画框、分隔线、编号或其他画格。',
    ...(wish ? [wish] : []),
  ].join('\n')
}

/** The stored pictures, then those that the author picked on this machine. */
async function readInputs({ assets }: AssetContext, paths: string[], fields: UnknownRecord): Promise<string[]> {
  const references = uniqueTrimmedList(fields.referenceImageDataUrls)
  if (!references.every(isImageDataUrl)) throw new Error('本地参考图数据格式无效')
  return [...(await Promise.all(paths.map((path) => resolveWorkspaceImageValueToDataUrl(assets, path)))), ...references]
}

const upscaleScene: Redraw = async (context, { projectId, prompt }, fields, send) => {
  const sceneId = trimmedText(fields.sceneId)
  const listed = trimmedList(fields.imagePaths)
  const paths = listed.length ? listed : trimmedList([fields.imagePath])
  if (!projectId || !sceneId || !paths.length) throw new Error('缺少项目 ID、场景 ID 或场景图片路径')
  const shot = fields.nineGridShotNumber === undefined ? undefined : Number(fields.nineGridShotNumber)
  if (shot !== undefined && !isShotNumber(shot)) throw new Error(INVALID_SHOT_NUMBER)
  const stored = await context.readStoredImages(projectId)
  const allowed = listed.length ? stored.media('scene', sceneId) : stored.images('scene', sceneId)
  assertAmong(projectId, allowed, paths, '只能使用该场景已保存的场景图片或色卡图片')
  const inputs = await readInputs(context, paths, fields)
  if (shot === undefined) return send(prompt, inputs)

  const [board = '', ...others] = inputs
  if (others.length) throw new Error('九宫格选格高清只能使用一张已保存的九宫格原图')
  const result = await send(shotPrompt(shot, prompt), [await cropSceneNineGridShotDataUrl(board, shot)])
  await assertSceneShotUpscaleResult(result.dataUrl, shot)
  return result
}

const retouch: Redraw = async (context, { projectId, prompt }, fields, send) => {
  const [entityId, imagePath] = [trimmedText(fields.entityId), trimmedText(fields.imagePath)]
  const entityType = trimmedText(fields.entityType)
  if (!projectId || !entityId || !imagePath) throw new Error('缺少项目 ID、资产 ID 或图片路径')
  if (!isOneOf(entityType, ['character', 'prop_item'])) throw new Error('暂只支持角色和道具图片修图')
  const stored = await context.readStoredImages(projectId)
  if (entityType === 'character') assertCharacterLayout(prompt, stored.characterVisualForm(entityId))
  const own = stored.images(assetKindOf(entityType).kind, entityId)
  assertAmong(projectId, own, [imagePath], '只能使用该图谱资产已保存的图片')
  return send(prompt, await readInputs(context, [imagePath], fields))
}

export function registerRedrawChannels(context: AssetContext, upscaleLine: ImageGatewayFetch): void {
  const { taskEvents } = context

  async function store(
    { kind, projectId, entityId }: AssetTarget,
    picture: { dataUrl: string; splitFourView: boolean; variantId: unknown },
  ) {
    const target = { projectId, [kind.idField]: entityId }
    const { success: _, ...stored } = await saveEntityImage(context, kind, { ...target, ...picture })
    if (picture.variantId) await announceEntity(context.workspace, { projectId, entityType: kind.entityType, entityId })
    return stored
  }

  function register(member: 'upscaleSceneAssetImage' | 'editGraphAssetImage', redraw: Redraw): void {
    context.channels.handle(member, (request) => {
      const fields = asRecord(request)
      const order = readImageOrder(fields)
      const outputFormat = trimmedText(fields.outputFormat) || DEFAULT_IMAGE_FORMAT
      return context.withCancellableAiTask(order.requestId, async (signal) => {
        const send: Send = async (prompt, imageDataUrls) => {
          const body = { ...order, prompt, imageDataUrls, outputFormat }
          return parseCloudImageResponseAsDataUrl(await upscaleLine(asRecord(fields.settings), body, signal))
        }
        const { projectId } = order
        const kind =
          member === 'upscaleSceneAssetImage' ? ASSET_KINDS.scene : assetKindOf(trimmedText(fields.entityType))
        const target = { kind, projectId, entityId: trimmedText(fields.sceneId ?? fields.entityId) }
        const isTarget = ({ id }: AssetRecord) => id === target.entityId
        const storeAs = choice(fields.storeAs, ['picture', 'four-views'], undefined)
        const newState = member === 'upscaleSceneAssetImage' ? normalizeStateInstruction(asText(fields.newState)) : ''
        // As it was when the author ordered: it may be gone by then, and the picture is paid for.
        const source = newState && (await context.readProject(projectId))?.sceneLocations.find(isTarget)
        const make = () => withBillingProject(projectId, () => redraw(context, order, fields, send))
        async function storeResult(redrawn: RedrawnImage): Promise<RedrawnImage> {
          // A quit lets a picture that has arrived be stored; a stop does not.
          if (isStoppedByAuthor(signal)) throw signal.reason
          if (source) {
            return { ...redrawn, ...(await storeNewState(context, projectId, source, newState, redrawn.dataUrl)) }
          }
          if (!storeAs) return redrawn
          const { variantId } = fields
          const picture = { dataUrl: redrawn.dataUrl, splitFourView: storeAs === 'four-views', variantId }
          return { ...redrawn, stored: await store(target, picture) }
        }
        const name = await nameOfPicture(context, target)
        const taskId = randomUUID()
        taskEvents.noteRunning(target, taskId)
        const { requestId: _, ...content } = fields
        const storing = { content: [member, content], store: storeResult }
        const result = await context.orders.awaiting({ projectId, name }, make, storing).catch((cause) => {
          const error = getErrorMessage(cause, REQUEST_CHANNELS[member].fallback)
          taskEvents.tell(target, { taskId, status: 'error', error })
          throw Object.assign(new Error(error), isFreeToRepeat(cause) && { code: ORDER_STAYS_FREE })
        })
        // The picture of a new state belongs to another scene, of which the pages hear by itself.
        const { images, addedImages } = (!newState && result.stored) || {}
        taskEvents.tell(target, { taskId, status: 'success', images, addedImages })
        return { success: true as const, result }
      })
    })
  }

  register('upscaleSceneAssetImage', upscaleScene)
  register('editGraphAssetImage', retouch)
}

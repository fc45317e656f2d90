import { randomUUID } from 'node:crypto'
import { imageExtensionFromDataUrl } from '@main/asset-files/data-urls'
import { buildProjectAssetRelativePath } from '@main/asset-files/paths'
import { sniffImageMime } from '@main/support/media-types'
import { ASSET_KIND_LIST, type AssetKind } from '@shared/assets/kinds'
import { IMAGE_LIST_OPERATIONS } from '@shared/images/list-operations'
import { normalizeWorkspaceImagePaths } from '@shared/images/references'
import { IMAGE_ENTITY_TYPES } from '@shared/images/types'
import { asRecord, isOneOf, nowIso, trimmedList, trimmedText, type UnknownRecord } from '@shared/values'
import type { AssetContext } from './context'
import { derivedImageOperationId } from './rows'

const MAX_TEMPORARY_BYTES = 30 * 1024 * 1024
const MAX_TEMPORARY_TEXT = 42 * 1024 * 1024
const TEMPORARY_TOO_LARGE = '临时素材超过 30 MB'
const PUBLISHED_LATER = '图片已保存到本机，团队云端发布正在后台进行'
const CHANGED_FOR_TEAM = '图片已保存到本机，正在后台同步到团队云。'
const TEMPORARY_HEAD = /^data:image\/(?:png|jpe?g|webp);base64,/i

export async function saveEntityImage({ lists, team }: AssetContext, kind: AssetKind, fields: UnknownRecord) {
  const target = { kind, projectId: trimmedText(fields.projectId), entityId: trimmedText(fields[kind.idField]) }
  const dataUrl = trimmedText(fields.dataUrl)
  if (!dataUrl || !target.projectId || !target.entityId) throw new Error(`缺少图片数据、项目 ID 或${kind.label} ID`)
  const splitFourView = kind.kind === 'scene' && fields.splitFourView === true
  const variantId = kind.kind === 'character' ? trimmedText(fields.variantId) : ''
  const image = { ...target, dataUrl, splitFourView, variantId, taskId: randomUUID() }
  const saved = await lists.saveImage(image, trimmedList(fields.existingImages))
  const isForTeam = saved.addedImages.length > 0 && team.isTeamProject(target.projectId)
  return { success: true as const, ...saved, ...(isForTeam && { teamPublished: false, warning: PUBLISHED_LATER }) }
}

function readTemporaryPicture(dataUrl: string): Buffer {
  const head = TEMPORARY_HEAD.exec(dataUrl)?.[0]
  if (!head) throw new Error('临时素材只支持 PNG、JPEG 或 WebP')
  const bytes = Buffer.from(dataUrl.slice(head.length), 'base64')
  if (!bytes.length || bytes.length > MAX_TEMPORARY_BYTES) throw new Error(TEMPORARY_TOO_LARGE)
  if (!isOneOf(sniffImageMime(bytes), ['image/png', 'image/jpeg', 'image/webp'])) {
    throw new Error('临时素材不是有效的 PNG、JPEG 或 WebP 图片')
  }
  return bytes
}

async function saveEpisodeImage({ assets, readProject }: AssetContext, fields: UnknownRecord) {
  const dataUrl = trimmedText(fields.dataUrl)
  const [projectId, chapterId] = [trimmedText(fields.projectId), trimmedText(fields.chapterId)]
  if (!dataUrl || !projectId || !chapterId) throw new Error('缺少临时素材、项目 ID 或分集 ID')
  if (dataUrl.length > MAX_TEMPORARY_TEXT) throw new Error(TEMPORARY_TOO_LARGE)
  const project = await readProject(projectId)
  if (!project?.chapters.some(({ id }) => id === chapterId)) throw new Error('当前项目中不存在该分集')

  const bytes = readTemporaryPicture(dataUrl)
  const id = randomUUID()
  const fileName = `${id}.${imageExtensionFromDataUrl(dataUrl)}`
  const place = buildProjectAssetRelativePath({ projectId, kind: 'episode', entityId: chapterId, fileName })
  const picked = trimmedText(fields.fileName).split(/[\\/]/).at(-1) ?? ''
  const name = picked.replace(/\p{Cc}/gu, '').slice(0, 256) || '临时素材'
  const path = await assets.saveBufferToAsset(bytes, place)
  return { success: true as const, asset: { id, name, path, createdAt: nowIso() } }
}

async function changeImageList({ workspace, lists, team }: AssetContext, fields: UnknownRecord) {
  const [projectId, entityId] = [trimmedText(fields.projectId), trimmedText(fields.entityId)]
  const [entityType, operation] = [trimmedText(fields.entityType), trimmedText(fields.imagePatchOperation)]
  if (!projectId || !entityId || !isOneOf(entityType, IMAGE_ENTITY_TYPES))
    throw new Error('缺少项目、实体类型或实体 ID')
  if (!isOneOf(operation, IMAGE_LIST_OPERATIONS)) throw new Error('不支持的图片变更类型')
  const change = {
    projectId,
    entityType,
    entityId,
    operation,
    images: normalizeWorkspaceImagePaths(fields.images),
    removedImages: normalizeWorkspaceImagePaths(fields.removedImages),
  }
  const operationId = trimmedText(fields.operationId) || derivedImageOperationId(change)
  const images = await workspace.withWorkspaceImageMutationLock(projectId, () =>
    lists.persistWorkspaceImageEntityOperation({ ...change, operationId }),
  )
  const answer = { success: true as const, images, operationId, teamPublished: false }
  return team.isTeamProject(projectId)
    ? { ...answer, resolutionPending: true, warning: CHANGED_FOR_TEAM }
    : { ...answer, resolutionPending: false }
}

export function registerSaveChannels(context: AssetContext): void {
  const { channels } = context
  for (const kind of ASSET_KIND_LIST) {
    channels.handle(kind.saveMember, (request) => saveEntityImage(context, kind, asRecord(request)))
  }
  channels.handle('saveEpisodeTemporaryAssetImage', (request) => saveEpisodeImage(context, asRecord(request)))
  channels.handle('queueWorkspaceImageEntityOperation', (request) => changeImageList(context, asRecord(request)))
}

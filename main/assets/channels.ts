import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import type { Dialogs } from '@desktop/types'
import { CLOUD_FILE_UNAVAILABLE } from '@main/asset-files/cloud-files'
import { bufferFromDataUrl, imageDataUrlOf } from '@main/asset-files/data-urls'
import type { AssetFiles } from '@main/asset-files/files'
import { projectAssetKindOf, sanitizeSegment } from '@main/asset-files/paths'
import type { HostChannels } from '@main/channels/types'
import { writeFileAtomic } from '@main/support/atomic-file'
import { assetMimeFromExtension } from '@main/support/media-types'
import { unlessMissing } from '@main/support/missing'
import { CANCELED } from '@main/transfer/file-answers'
import type { AnswerOf } from '@shared/channels'
import type { CharacterRecord } from '@shared/characters/types'
import { isCloudAssetMediaReference } from '@shared/images/references'
import type { AssetImageVariant } from '@shared/images/types'
import { erasePlace } from '@shared/media/photo-place'
import { asRecord, errorCode, errorMessage, recordList, trimmedText } from '@shared/values'
import { exportCharacterAssets, planCharacterExport } from './export-characters'
import { exportImages } from './export-images'
import { LOCAL_IMAGE_MISSING, resolveWorkspaceImageValueToDataUrl } from './image-values'
import { saveImageFile } from './save-image-file'
import type { ImageWorker } from './worker/client'

type ReadAnswer = AnswerOf<'readAssetImage'>

const failure = (code: string, error: string): ReadAnswer => ({ success: false, errorCode: code, error })

async function readAssetImage(
  { assets, worker }: { assets: Pick<AssetFiles, 'localFile'>; worker: Pick<ImageWorker, 'thumbnail'> },
  path: string,
  variant: AssetImageVariant,
): Promise<ReadAnswer> {
  let filePath: string
  try {
    filePath = await assets.localFile(path)
  } catch (error) {
    const isOfCloud = isCloudAssetMediaReference(path) || errorCode(error) === CLOUD_FILE_UNAVAILABLE
    if (!isOfCloud) throw error
    return failure('cloud-asset-unavailable', errorMessage(error))
  }
  if (variant === 'thumbnail') {
    try {
      return { success: true, dataUrl: (await worker.thumbnail({ filePath })).dataUrl }
    } catch (error) {
      // What the library cannot decode, the window often still can: it gets the whole image then.
      if (errorCode(error).startsWith('asset-')) return failure(errorCode(error), errorMessage(error))
    }
  }
  const bytes = await unlessMissing(readFile(filePath))
  if (!bytes) return failure('asset-local-missing', LOCAL_IMAGE_MISSING)
  const dataUrl = imageDataUrlOf(bytes)
  return dataUrl ? { success: true, dataUrl } : failure('image-decode-failed', '图片数据格式无效')
}

const IMAGE_FILTER_NAME = '图片文件'
const COVER_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'gif']

interface AssetChannelOptions {
  channels: HostChannels
  dialogs: Dialogs
  assets: AssetFiles
  worker: Pick<ImageWorker, 'thumbnail'>
  /** Nothing when there is no such project. */
  readCharacters(projectId: string): Promise<CharacterRecord[] | undefined>
}

function resolveImageMime(filePath: string): string {
  const ext = extname(filePath).slice(1).toLowerCase()
  return COVER_EXTENSIONS.includes(ext) ? assetMimeFromExtension(ext) : 'application/octet-stream'
}

/** An export has succeeded when at least one file was written. */
function answerExport<Outcome extends { exportedCount: number; failures: { error: string }[] }>(outcome: Outcome) {
  const facts = { canceled: false, ...outcome }
  if (outcome.exportedCount > 0) return { success: true as const, ...facts }
  return { success: false as const, ...facts, error: outcome.failures[0]?.error }
}

function registerWaysIn({ channels, dialogs, assets }: AssetChannelOptions): void {
  channels.handle('pickCoverImage', async () => {
    const filters = [{ name: IMAGE_FILTER_NAME, extensions: COVER_EXTENSIONS }]
    const [filePath] = await dialogs.openFiles({ title: '选择项目封面', filters })
    if (!filePath) return CANCELED
    const picture = await readFile(filePath)
    erasePlace(picture)
    const dataUrl = `data:${resolveImageMime(filePath)};base64,${picture.toString('base64')}`
    return { success: true, canceled: false, filePath, dataUrl }
  })

  channels.handle('saveAssetImage', async (request) => {
    const fields = asRecord(request)
    const value = trimmedText(fields.dataUrl)
    const projectId = trimmedText(fields.projectId)
    if (!value || !projectId) return { success: false, error: '缺少图片数据或项目 ID' }
    const kind = projectAssetKindOf(fields.kind)
    const place = { projectId, kind, entityId: trimmedText(fields.entityId), fileName: trimmedText(fields.fileName) }
    const relativePath = await saveImageFile(assets, value, place)
    return { success: true, relativePath }
  })
}

function registerWaysOut({ channels, dialogs, assets, worker }: AssetChannelOptions): void {
  const resolveImage = (value: string) => resolveWorkspaceImageValueToDataUrl(assets, value)

  channels.handle('readAssetImage', (request) => {
    const { path, variant } = asRecord(request)
    return readAssetImage({ assets, worker }, trimmedText(path), variant === 'thumbnail' ? variant : 'full')
  })

  channels.handle('saveCoverImage', async (request) => {
    const fields = asRecord(request)
    const value = trimmedText(fields.dataUrl)
    if (!value) return { success: false, error: '没有可保存的封面图片。' }
    const dataUrl = await resolveImage(value)
    const subtype = /^data:image\/(\w+);base64,./.exec(dataUrl)?.[1]
    if (!subtype) return { success: false, error: '封面数据格式无效，无法保存。' }
    const ext = subtype === 'jpeg' ? 'jpg' : subtype
    const filePath = await dialogs.saveFile({
      title: trimmedText(fields.title) || '保存封面图片',
      // The name holds a book's title, in which a slash would lead to another folder.
      defaultPath: sanitizeSegment(fields.defaultFileName, `cover-${Date.now()}.${ext}`),
      filters: [{ name: IMAGE_FILTER_NAME, extensions: [...new Set([ext, 'png', 'jpg', 'webp'])] }],
    })
    if (!filePath) return CANCELED
    await writeFileAtomic(filePath, bufferFromDataUrl(dataUrl))
    return { success: true, canceled: false, filePath }
  })

  channels.handle('exportImages', async (request) => {
    const fields = asRecord(request)
    const images = recordList(fields.images)
      .map(({ name, image }) => ({ name: trimmedText(name), image: trimmedText(image) }))
      .filter(({ image }) => image)
    if (images.length === 0) return { success: false, error: '没有可导出的图片。' }
    const directoryPath = await dialogs.pickFolder({ title: trimmedText(fields.title) || '选择图片导出目录' })
    if (!directoryPath) return CANCELED
    const fallbackName = trimmedText(fields.fallbackName) || '图片'
    return answerExport(await exportImages({ images, directoryPath, fallbackName, resolveImage }))
  })
}

function registerCharacterExport({ channels, dialogs, assets, readCharacters }: AssetChannelOptions): void {
  channels.handle('exportCharacterAssets', async (request) => {
    const projectId = trimmedText(asRecord(request).projectId)
    if (!projectId) return { success: false, error: '缺少项目 ID' }
    const characters = await readCharacters(projectId)
    if (!characters) return { success: false, error: '当前项目不存在' }
    const plan = planCharacterExport(assets, projectId, characters)
    if (plan.jobs.length === 0)
      return { success: false, error: plan.failures[0]?.error ?? '当前没有可导出的角色图片或声音' }
    const directoryPath = await dialogs.pickFolder({ title: '选择全部角色资产导出目录' })
    return directoryPath ? answerExport(await exportCharacterAssets(plan, directoryPath)) : CANCELED
  })
}

export function registerAssetChannels(options: AssetChannelOptions): void {
  registerWaysIn(options)
  registerWaysOut(options)
  registerCharacterExport(options)
}

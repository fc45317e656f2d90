import type { SplitImageChoice } from '@main/ports/split-images'
import { isMissing } from '@main/support/missing'
import type { WorkspaceStore } from '@main/workspace/store'
import { MAX_SCRIPT_SPLIT_ASSET_IMAGES } from '@shared/storyboard/split-context'
import type { ManagedCodexImage } from '../images'
import { readAuthoritativeAssetImages, resolveFormalAssetIdsForChapter } from './episode-assets'
import { loadAuthoritativeAssetImage } from './image-file'
import {
  type AssetSelection,
  parseScriptSplitAssetImageIndexes,
  parseScriptSplitAssetSelections,
  type WarnOfImages,
} from './selections'

export interface ScriptSplitAttachment {
  image: ManagedCodexImage
  selection: AssetSelection
  name: string
}

export interface AttachmentRequest extends SplitImageChoice {
  signal?: AbortSignal
}

export type ImageWorkspace = Pick<WorkspaceStore, 'dataDirectory' | 'assets' | 'ensureWorkspaceDb' | 'flushMutations'>

const MAX_ATTACHED_BYTES = 60 * 1024 * 1024
const warnInLog: WarnOfImages = (message) => console.warn(`[script-split-images] ${message}`)

/** The chosen images themselves, from the project's own records and files. One that must not go ends the whole load. */
export async function loadScriptSplitCodexImageAttachments(
  workspace: ImageWorkspace,
  { projectId: givenProjectId, chapterId, assetKeys, assetImageIndexes, signal }: AttachmentRequest,
  warn = warnInLog,
): Promise<ScriptSplitAttachment[]> {
  signal?.throwIfAborted()
  const projectId = givenProjectId.trim()
  if (!projectId) throw new Error('拆剧本图片输入缺少项目 ID')
  const selections = parseScriptSplitAssetSelections(assetKeys)
  const positionsByKey = parseScriptSplitAssetImageIndexes(assetImageIndexes, warn)
  if (selections.length === 0) return []

  await workspace.flushMutations()
  const db = await workspace.ensureWorkspaceDb()
  const hasFormal = selections.some(({ kind }) => kind !== 'temporary')
  const formalIds = chapterId && hasFormal ? resolveFormalAssetIdsForChapter(db, projectId, chapterId) : undefined
  const attachments: ScriptSplitAttachment[] = []
  let totalBytes = 0

  for (const selection of selections) {
    signal?.throwIfAborted()
    const { key, kind, assetId } = selection
    const { name, images } = readAuthoritativeAssetImages(db, projectId, chapterId, selection)
    if (formalIds && kind !== 'temporary' && !formalIds[kind].has(assetId)) {
      throw new Error(`所选正式资产不属于当前分集关联集合：${key}`)
    }
    const positions = positionsByKey.get(key) ?? [0]
    for (const position of positions) {
      signal?.throwIfAborted()
      const place = `（第 ${position + 1} 张）`
      const source = images[position]
      if (source === undefined) {
        warn(`跳过已失效的图片选择 ${key}${place}：所选图片索引不存在`)
        continue
      }
      if (attachments.length === MAX_SCRIPT_SPLIT_ASSET_IMAGES)
        throw new Error(`拆剧本最多选择 ${MAX_SCRIPT_SPLIT_ASSET_IMAGES} 张本集资产图片`)
      const image = await loadAuthoritativeAssetImage(workspace, projectId, source, name).catch((error) => {
        if (!isMissing(error)) throw error
        warn(`跳过已失效的图片选择 ${key}${place}：图片文件不存在`)
      })
      signal?.throwIfAborted()
      if (!image) continue
      totalBytes += image.bytes.length
      if (totalBytes > MAX_ATTACHED_BYTES) throw new Error('所选本集资产封面合计超过 60 MB')
      attachments.push({ image, selection, name: positions.length > 1 || position > 0 ? name + place : name })
    }
  }
  return attachments
}

import type { AssetImageRead, AssetImageVariant, CharacterExportOutcome, ImageExportOutcome } from '../images/types'
import { request } from './define'

export interface SaveAssetImageRequest {
  /** A data URL, or a web address that a generator answered. */
  dataUrl: string
  projectId: string
  /** Chooses the folder; an unknown kind goes to `misc`. */
  kind?: string
  entityId?: string
  /** Its extension gives way to that of the bytes. A file of this name is replaced. */
  fileName?: string
}

export const assetsRequests = {
  pickCoverImage: request<void, { filePath: string; dataUrl: string }>('plotvane:pick-cover-image', '读取封面图片失败'),
  saveAssetImage: request<SaveAssetImageRequest, { relativePath: string }>(
    'plotvane:save-asset-image',
    '保存资源图片失败',
  ),
  readAssetImage: request<{ path: string; variant?: AssetImageVariant }, AssetImageRead, { errorCode: string }>(
    'plotvane:read-asset-image',
    '图片资源读取失败',
  ),
  /** `dataUrl` takes any image value, a managed path too. */
  saveCoverImage: request<{ dataUrl: string; defaultFileName?: string; title?: string }, { filePath: string }>(
    'plotvane:save-cover-image',
    '保存失败',
  ),
  /** Succeeds when at least one file was written. */
  exportImages: request<
    { images: { name: string; image: string }[]; title?: string; fallbackName?: string },
    ImageExportOutcome,
    ImageExportOutcome
  >('plotvane:export-images', '图片导出失败'),
  exportCharacterAssets: request<{ projectId: string }, CharacterExportOutcome, CharacterExportOutcome>(
    'plotvane:export-character-assets',
    '角色资产导出失败',
  ),
}

export const assetsEvents = {}

import type {
  DeconstructedWork,
  DeconstructionCatalogEntry,
  DeconstructionOriginalRequest,
  DeconstructionUploadResult,
} from '../reference-library/cloud-types'
import { request } from './define'

/** The cloud's library of deconstructed works, which all accounts share. A request that is a text is a cloud book id. */
export const deconstructionCloudRequests = {
  fetchDeconstructionCloudCatalog: request<void, { catalog: DeconstructionCatalogEntry[] }>(
    'plotvane:deconstruction-cloud-catalog',
    '读取云端拆书库失败',
  ),
  submitDeconstructionCloudPackage: request<DeconstructedWork, { result: DeconstructionUploadResult }>(
    'plotvane:deconstruction-cloud-submit',
    '上传云端拆书包失败',
  ),
  downloadDeconstructionCloudPackage: request<string, { result: DeconstructedWork }>(
    'plotvane:deconstruction-cloud-download',
    '下载云端拆书包失败',
  ),
  downloadDeconstructionOriginal: request<DeconstructionOriginalRequest, { result: { filePath: string } }>(
    'plotvane:deconstruction-cloud-original',
    '获取云端原文附件失败',
  ),
  deleteDeconstructionCloudBook: request<string>('plotvane:deconstruction-cloud-delete', '删除云端拆书包失败'),
}

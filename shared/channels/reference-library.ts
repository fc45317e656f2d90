import type {
  EpisodeOutlineImportRequest,
  EpisodeOutlineImportResult,
  PickedReferenceFile,
  ReferenceBatchImportRequest,
  ReferenceBookResult,
  ReferenceImportProgress,
  ReferenceImportRequest,
  ReferenceImportResult,
} from '../reference-library/import-types'
import { hostEvent, request } from './define'

/** A dialog that was closed is answered as a failure with `canceled`. */
export const referenceLibraryRequests = {
  pickReferenceNovelFiles: request<void, { files: PickedReferenceFile[] }>(
    'plotvane:pick-reference-novel-files',
    '选择文件失败',
  ),
  importReferenceNovel: request<ReferenceImportRequest, { result: ReferenceImportResult }>(
    'plotvane:import-reference-asset-only',
    '参考作品导入失败',
  ),
  /** Succeeds as a whole; every book carries its own outcome, in the order of the files. */
  importReferenceNovelBatch: request<ReferenceBatchImportRequest, { results: ReferenceBookResult[] }>(
    'plotvane:import-reference-assets-only',
    '参考作品导入失败',
  ),
  /** Takes a finished outline in as plot material. The page files its episodes. */
  importReferenceEpisodeOutline: request<EpisodeOutlineImportRequest, { result: EpisodeOutlineImportResult }>(
    'plotvane:import-reference-episode-outline',
    '分集集纲导入失败',
  ),
  /** The id of a book; the empty text stands for the whole batch. */
  cancelReferenceNovelBook: request<string>('plotvane:cancel-reference-novel-book', '取消导入失败'),
  /** The raw text of a work, by its id. */
  readReferenceNovelText: request<string, { content: string }>(
    'plotvane:read-reference-novel-text',
    '读取参考原文失败',
  ),
}

export const referenceLibraryEvents = {
  onReferenceImportProgress: hostEvent<ReferenceImportProgress>('plotvane:reference-import-progress-event'),
}

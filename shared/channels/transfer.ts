import type {
  ChapterExportRequest,
  ChapterTextImportPayload,
  ImportPreview,
  OutlineTextImportPayload,
  TextExportRequest,
  TextImportRequest,
} from '@shared/transfer/types'
import { request } from './define'

type Written = { filePath: string }

/** Each asks for a file, and answers a closed dialog as a failure with `canceled`. The imports store nothing. */
export const transferRequests = {
  importChapterText: request<TextImportRequest, { result: ImportPreview<ChapterTextImportPayload> }>(
    'plotvane:import-chapter-text',
    '正文导入失败',
  ),
  importOutlineText: request<TextImportRequest, { result: ImportPreview<OutlineTextImportPayload> }>(
    'plotvane:import-outline-text',
    '大纲导入失败',
  ),
  exportText: request<TextExportRequest, Written>('plotvane:export-text', '文本导出失败'),
  exportChapterTxt: request<ChapterExportRequest, Written>('plotvane:export-chapter-txt', '导出 TXT 失败'),
  exportChapterDocx: request<ChapterExportRequest, Written>('plotvane:export-chapter-docx', '导出 DOCX 失败'),
}

export const transferEvents = {}

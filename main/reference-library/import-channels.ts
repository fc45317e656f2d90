import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Dialogs } from '@desktop/types'
import type { HostChannels } from '@main/channels/types'
import { unlessMissing } from '@main/support/missing'
import { CANCELED, failureOf } from '@main/transfer/file-answers'
import { TEXT_FILE_TYPES } from '@main/transfer/reading/file-types'
import type { ReferenceImportProgress, ReferenceImportRequest } from '@shared/reference-library/import-types'
import { isPlainFileName } from '@shared/transfer/file-names'
import { asList, asRecord, asText, clampedNumber, trimmedText } from '@shared/values'
import { createBatchImports } from './batch-import'
import { type BookStorage, storeBook } from './import-book'
import { resolvedTitle } from './imported-work'
import type { SourceReader } from './source-reader'

const NO_TEXT = '未找到该参考作品的原文存档，可能是旧版本导入的作品'
const DEFAULT_CONCURRENCY = 3
const MAX_CONCURRENCY = 8

export interface ImportDeps extends BookStorage {
  channels: HostChannels
  dialogs: Pick<Dialogs, 'openFiles'>
}

function readRequest(value: unknown): ReferenceImportRequest {
  const { preferredTitle, preferredSource, projectId, settings } = asRecord(value)
  return {
    preferredTitle: trimmedText(preferredTitle),
    preferredSource: trimmedText(preferredSource),
    projectId: trimmedText(projectId),
    settings: asRecord(settings),
  }
}

const sizeOf = (filePath: string) =>
  stat(filePath).then(
    ({ size }) => size,
    () => 0,
  )

export function registerReferenceImportChannels({ channels, dialogs, ...storage }: ImportDeps, reader: SourceReader) {
  const batches = createBatchImports(reader, storage)

  const askForFiles = (title: string, multiple: boolean) =>
    dialogs.openFiles({ title, multiple, filters: [{ name: '文本/剧本文档', extensions: [...TEXT_FILE_TYPES] }] })

  channels.handle('pickReferenceNovelFiles', async () => {
    const paths = await askForFiles('选择参考作品或剧本', true)
    if (paths.length === 0) return CANCELED
    const files = paths.map(async (filePath) => ({
      filePath,
      fileName: basename(filePath),
      size: await sizeOf(filePath),
    }))
    return { success: true, canceled: false, files: await Promise.all(files) }
  })

  async function importOne(value: unknown, windowId: string) {
    const request = readRequest(value)
    const [filePath] = await askForFiles('导入参考作品或剧本', false)
    if (!filePath) return CANCELED
    const report = (progress: Omit<ReferenceImportProgress, 'total'>) =>
      channels.send(windowId, 'onReferenceImportProgress', { total: 1, ...progress })

    report({ phase: 'extracting', message: '正在读取参考作品并提取基础统计...', current: 0, percent: 8 })
    const source = await reader.read(filePath)
    const sourceTitle = resolvedTitle(request, source)
    const saving = '正在保存原文到拆书知识库，等待用户选择拆解方式...'
    report({ phase: 'saving', message: saving, current: 0, percent: 70, sourceTitle })
    const result = await storeBook(storage, source, request)
    const done = `《${sourceTitle}》已导入，可在页面选择完整拆解或风格指纹。`
    report({ phase: 'done', message: done, current: 1, percent: 100, sourceTitle })
    return { success: true, canceled: false, result } as const
  }
  channels.handle('importReferenceNovel', (value, { windowId }) =>
    importOne(value, windowId).catch(failureOf('importReferenceNovel')).finally(reader.rest),
  )

  channels.handle('importReferenceNovelBatch', async (value, { windowId }) => {
    const { filePaths, concurrency } = asRecord(value)
    const given = asList(filePaths)
      .map((path) => asText(path))
      .filter(Boolean)
    const paths = given.length > 0 ? given : await askForFiles('批量导入参考作品或剧本', true)
    if (paths.length === 0) return CANCELED
    const atOnce = Math.floor(clampedNumber(concurrency, 1, MAX_CONCURRENCY, DEFAULT_CONCURRENCY))
    const results = await batches.run({ ...readRequest(value), filePaths: paths, concurrency: atOnce }, (progress) =>
      channels.send(windowId, 'onReferenceImportProgress', progress),
    )
    await reader.rest()
    return { success: true, canceled: false, results }
  })

  channels.handle('cancelReferenceNovelBook', (bookId) =>
    batches.cancel(asText(bookId)) ? { success: true } : { success: false, error: '没有正在进行的批量任务' },
  )

  channels.handle('readReferenceNovelText', async (value) => {
    const workId = trimmedText(value)
    if (!workId) return { success: false, error: '缺少参考作品 ID' }
    if (!isPlainFileName(workId)) return { success: false, error: '云端资源路径无效' }
    const content = await unlessMissing(storage.workspace.referenceTexts.read(workId))
    return content === undefined ? { success: false, error: NO_TEXT } : { success: true, content }
  })
}

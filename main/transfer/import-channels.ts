import { stat } from 'node:fs/promises'
import { withTimeLimit } from '@shared/async/waits'
import { normalizeProjectKind } from '@shared/projects/options'
import type { TextImportRequest } from '@shared/transfer/types'
import { asRecord, asText } from '@shared/values'
import { TEXT_FILE_TYPES } from './reading/file-types'
import type { TransferDeps, TransferWorker } from './types'

const BASE_READING_TIME_MS = 60_000
const BYTES_READ_PER_MS = 1000

/** A file that keeps the worker for too long ends it, so that the next import finds a free one. */
export async function readInTime<T>(worker: Pick<TransferWorker, 'stop'>, size: number, reading: Promise<T>) {
  const overrun = new Error('读取这个文件用时过长，已停止；文件可能已损坏，请另存为 TXT 后再导入。')
  return withTimeLimit(reading, BASE_READING_TIME_MS + size / BYTES_READ_PER_MS, () => overrun).catch(async (error) => {
    if (error === overrun) await worker.stop()
    throw error
  })
}

function readRequest(value: unknown): Required<TextImportRequest> {
  const { projectKind, projectTitle } = asRecord(value)
  return { projectKind: normalizeProjectKind(projectKind), projectTitle: asText(projectTitle) }
}

export function registerImportChannels({ channels, dialogs }: TransferDeps, worker: TransferWorker): void {
  async function previewFile<Preview>(title: string, name: string, preview: (path: string) => Promise<Preview>) {
    const [path] = await dialogs.openFiles({ title, filters: [{ name, extensions: [...TEXT_FILE_TYPES] }] })
    if (!path) return { success: false, canceled: true } as const
    const { size } = await stat(path)
    return { success: true, canceled: false, result: await readInTime(worker, size, preview(path)) } as const
  }

  channels.handle('importChapterText', (value) => {
    const request = readRequest(value)
    const title = request.projectKind === 'short-drama' ? '导入整本短剧正文' : '导入整本小说正文'
    return previewFile(title, '正文文件', (path) => worker.call('previewChapterText', path, request))
  })

  channels.handle('importOutlineText', (value) => {
    const request = readRequest(value)
    const title = request.projectKind === 'short-drama' ? '导入分集集纲' : '导入章节大纲'
    return previewFile(title, '大纲/集纲文件', (path) => worker.call('previewOutlineText', path, request))
  })
}

import type { SaveFileOptions } from '@desktop/types'
import { writeFileAtomic } from '@main/support/atomic-file'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { chapterFileText } from '@shared/transfer/leaving-text'
import { asRecord, asText, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import { readSentBook, readStoredBook } from './book-sources'
import { CANCELED, cannotWrite, failureOf } from './file-answers'
import type { TransferDeps, TransferWorker } from './types'

type FileContent = string | Uint8Array

const BLANKS_AROUND_LINES = /^[^\S\n]+|[^\S\n]+$/gm

const FILTERS = {
  txt: [{ name: '文本文档', extensions: ['txt'] }],
  md: [{ name: 'Markdown 报告', extensions: ['md'] }],
  docx: [{ name: 'Word 文档', extensions: ['docx'] }],
}

/** An older caller sends its workspace as the request itself. */
function readTextRequest(value: unknown): UnknownRecord {
  return isRecord(value) && ['data', 'projectId', 'rawText'].some((name) => name in value) ? value : { data: value }
}

export function registerExportChannels({ channels, dialogs, workspace }: TransferDeps, worker: TransferWorker): void {
  async function saveAs(options: SaveFileOptions, build: () => FileContent | Promise<FileContent>) {
    const filePath = await dialogs.saveFile(options)
    if (!filePath) return CANCELED
    await writeFileAtomic(filePath, await build()).catch(cannotWrite)
    return { success: true, canceled: false, filePath } as const
  }

  /** The text to write, or the book to make it from. */
  async function readSource({ projectId, version, withOlderHumanized, rawText, data }: UnknownRecord) {
    if (trimmedText(projectId)) {
      return workspace.readEvenIfDamaged((db) =>
        readStoredBook(
          db,
          trimmedText(projectId),
          version === 'original' ? 'original' : 'humanized',
          withOlderHumanized === true,
        ),
      )
    }
    if (asText(rawText)) return asText(rawText)
    if (isRecord(data)) return readSentBook(data)
    throw new Error('没有可导出的内容。')
  }

  function exportChapter(
    value: unknown,
    extension: 'txt' | 'docx',
    build: (title: string, request: UnknownRecord) => FileContent | Promise<FileContent>,
  ) {
    const request = asRecord(value)
    const unit = trimmedText(request.unitLabel) || '章节'
    const options = {
      title: `导出${unit}为 ${extension.toUpperCase()}`,
      defaultPath: trimmedText(request.defaultFileName) || `chapter.${extension}`,
      filters: FILTERS[extension],
    }
    return saveAs(options, () => build(trimmedText(request.title) || `未命名${unit}`, request))
  }

  async function exportText(value: unknown) {
    const request = readTextRequest(value)
    const source = await readSource(request)
    const options = {
      title: trimmedText(request.title) || '导出正文文本',
      defaultPath: trimmedText(request.defaultPath) || 'vessa-writing-export.txt',
      filters: request.textFormat === 'markdown' ? FILTERS.md : FILTERS.txt,
    }
    return saveAs(options, () => (typeof source === 'string' ? source : worker.call('buildBookExportText', source)))
  }

  channels.handle('exportText', (value) => exportText(value).catch(failureOf('exportText')))
  channels.handle('exportChapterTxt', (value) =>
    exportChapter(value, 'txt', (title, { content }) => chapterFileText(title, asText(content))).catch(
      failureOf('exportChapterTxt'),
    ),
  )
  channels.handle('exportChapterDocx', (value) =>
    exportChapter(value, 'docx', (title, { body, content, isProse }) =>
      worker.call('buildChapterDocx', {
        title,
        content: asText(body) || serializePlainTextToHtml(asText(content).replace(BLANKS_AROUND_LINES, '')),
        isProse: isProse === true,
      }),
    ).catch(failureOf('exportChapterDocx')),
  )
}

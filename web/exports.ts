/*
 * Answers the page's export requests by starting browser downloads. What the page already holds,
 * such as JSON or a chapter's text, is saved directly; the rest is asked of the backend, whose
 * offer carries either the content itself or a path to download. Failures on the way are thrown
 * and turned by one wrapper into an ordinary answer, along with any question that the host wants
 * put to the author. Since the browser does not tell where a download lands, the answered file
 * path is a file name, a download path or whatever the backend named.
 */
import type { AnswerOf, RequestMember } from '@shared/channels'
import { chapterFileText } from '@shared/transfer/leaving-text'
import { asRecord, asText, finiteNumber, isRecord, trimmedText, type UnknownRecord } from '@shared/values'
import type { HostQuestion } from '@shared/web-edition/host-question'
import type { WebContext } from './core/context'
import { downloadBrowserPath, downloadBrowserText, resolveExportDownloadPath } from './files/downloads'
import type { WebMembers } from './members'

export const ARCHIVES = '/api/vq-web/archives'
const EXPORTS = '/api/vq-web/exports'

const JSON_TYPE = 'application/json;charset=utf-8'
const TEXT_TYPE = 'text/plain;charset=utf-8'
const MARKDOWN_TYPE = 'text/markdown;charset=utf-8'

/**
 * Splits on both kinds of slash, so 'C:\books\a.txt' and '/books/a.txt' both give 'a.txt'. A path
 * that ends in a slash gives an empty string, and callers then fall back to another name.
 */
const lastSegment = (path: unknown) => trimmedText(path).split(/[\\/]/).pop() ?? ''

/** What the page would have a save dialog suggest. */
function fileNameOf(request: object, otherwise: string): string {
  // The first field that is not null or undefined decides, even when it is blank: an empty
  // defaultPath leads to the fallback name and not to defaultFileName.
  const { defaultPath, defaultFileName, fileName } = asRecord(request)
  return lastSegment(defaultPath ?? defaultFileName ?? fileName) || otherwise
}

/**
 * JSON.stringify answers undefined for undefined, which is no text to save; null gives 'null'.
 */
const pretty = (value: unknown) => JSON.stringify(value ?? null, null, 2)

function saveText(fileName: string, text: string, type?: string) {
  if (!downloadBrowserText(fileName, text, type)) throw new Error('Browser download is unavailable')
  return { success: true as const, canceled: false, filePath: fileName }
}

function savePrepared(fileName: string, path: string): void {
  if (!path) throw new Error('Export response did not include a download URL')
  if (!downloadBrowserPath(fileName, path)) throw new Error('Browser download is unavailable for this export')
}

/** What the host has to ask before it goes on. */
function questionOf(error: unknown) {
  // Without a question this is false, and spreading false into an answer adds nothing.
  const { question } = asRecord(asRecord(error).details)
  return isRecord(question) && { question: question as unknown as HostQuestion }
}

/**
 * Address for a download when the backend's offer names none.
 */
const ofProject = (kind: string, projectId: string) =>
  `${EXPORTS}?kind=${kind}&projectId=${encodeURIComponent(projectId)}`

/** What the desktop writes where the author says, the browser downloads. */
export function createExportMembers(context: WebContext) {
  const { request, dataOf, failed, required, getPerformanceEvents } = context

  const notExported = (error: unknown) => ({ canceled: false, ...failed(error), ...questionOf(error) })

  // Catches rejections only, so the work has to be an async function: there, a throw before the
  // first await becomes a rejection too.
  const attempt = <Request, Answer>(work: (request: Request) => Promise<Answer>) => {
    return (request: Request) => work(request).catch(notExported)
  }

  /** Has the backend write the file. */
  async function prepare(action: RequestMember, payload: object = {}, path = ARCHIVES): Promise<UnknownRecord> {
    const projectId = trimmedText(asRecord(payload).projectId) || undefined
    // The action comes last, so that a field of the same name in the payload cannot replace it.
    const answer = await request(path, 'POST', { ...payload, action }, projectId)
    // Thrown as it came, so that the details which may hold the host's question reach the wrapper.
    if (!answer.ok) throw answer.error
    return asRecord(dataOf(answer.data))
  }

  async function exportBook(payload: UnknownRecord, fallbackName: string) {
    const projectId = trimmedText(payload.projectId)
    // A missing id is answered before anything is sent.
    if (!projectId) return { canceled: false, ...required('projectId') }
    const offer = await prepare('exportText', payload)
    const name = lastSegment(offer.fileName) || fileNameOf(payload, fallbackName)
    const path = trimmedText(offer.downloadUrl) || ofProject('book-text', projectId)
    // The type is tested and not the truth of the value, so an empty book is still saved as text
    // and does not turn into a download.
    if (typeof offer.text === 'string') saveText(name, offer.text)
    else savePrepared(name, path)
    return { success: true as const, canceled: false, filePath: trimmedText(offer.filePath) || name }
  }

  return {
    exportJson: attempt(async (payload) =>
      saveText(fileNameOf(payload, 'export.json'), pretty(payload.data ?? payload), JSON_TYPE),
    ),

    exportText: attempt(async (payload) => {
      const { rawText, textFormat, title }: UnknownRecord = { ...payload }
      const isMarkdown = textFormat === 'markdown'
      const fallbackName = `${trimmedText(title) || 'export'}.${isMarkdown ? 'md' : 'txt'}`
      // Without raw text from the page, the backend has to put the book together. An empty string
      // counts as raw text and is saved here.
      if (typeof rawText !== 'string') return exportBook({ ...payload }, fallbackName)
      return saveText(fileNameOf(payload, fallbackName), rawText, isMarkdown ? MARKDOWN_TYPE : TEXT_TYPE)
    }),

    exportChapterTxt: attempt(async (payload) =>
      saveText(
        fileNameOf(payload, 'chapter.txt'),
        chapterFileText(trimmedText(payload.title) || `未命名${payload.unitLabel || '章节'}`, asText(payload.content)),
        TEXT_TYPE,
      ),
    ),

    exportChapterDocx: attempt(async (payload) => {
      const offer = await prepare('exportChapterDocx', payload)
      // The path is worked out from the whole offer. If it comes out empty, savePrepared throws
      // and the author gets a failure, not a silent success.
      const path = resolveExportDownloadPath('chapter-docx', offer)
      savePrepared(trimmedText(offer.fileName) || fileNameOf(payload, 'chapter.docx'), path)
      return { success: true as const, canceled: false, filePath: trimmedText(offer.filePath) || path }
    }),

    exportCharacterAssets: attempt(async (payload) => {
      const projectId = trimmedText(payload.projectId)
      if (!projectId) return required('projectId')
      const offer = await prepare('exportCharacterAssets', { projectId })
      const path = trimmedText(offer.downloadUrl) || ofProject('character-assets', projectId)
      savePrepared(trimmedText(offer.fileName) || 'character-assets.zip', path)
      // The offer is spread first, so its own success or canceled fields cannot override these.
      return { ...offer, success: true, canceled: false } as AnswerOf<'exportCharacterAssets'>
    }),

    exportImages: attempt(async (payload) => {
      const offer = await prepare('exportImages', payload)
      savePrepared(trimmedText(offer.fileName) || 'images.zip', resolveExportDownloadPath('images', offer))
      return { ...offer, success: true, canceled: false } as AnswerOf<'exportImages'>
    }),

    exportProjectArchive: attempt(async ({ projectTitle, agreedTo, ...payload }) => {
      const projectId = trimmedText(payload.projectId)
      if (!projectId) return required('projectId')
      // Only these three fields go to the backend; anything else in the request stays here.
      const offer = await prepare('exportProjectArchive', { projectId, projectTitle, agreedTo })
      const path = trimmedText(offer.downloadUrl) || ofProject('project-archive', projectId)
      savePrepared(trimmedText(offer.fileName) || 'project.pvan', path)
      return { success: true as const, canceled: false, filePath: trimmedText(offer.filePath) || path }
    }),

    exportAiRunLogs: attempt(async () => {
      // Goes to the exports address, unlike the book and project exports, which use the default
      // one.
      const { content, fileName, downloadUrl, count } = await prepare('exportAiRunLogs', {}, EXPORTS)
      const name = trimmedText(fileName) || 'ai-run-logs.json'
      if (typeof content === 'string') saveText(name, content, JSON_TYPE)
      else savePrepared(name, trimmedText(downloadUrl) || `${EXPORTS}?kind=ai-run-logs`)
      return { success: true as const, canceled: false, count: finiteNumber(count) ?? 0 }
    }),

    /** The timings of this page are known here only; the backend has those of the host. */
    exportPerformanceDiagnostics: attempt(async () => {
      const offer = await prepare('exportPerformanceDiagnostics', {}, EXPORTS)
      const events = getPerformanceEvents()
      const name = trimmedText(offer.fileName) || 'performance-diagnostics.json'
      const path = trimmedText(offer.downloadUrl)
      // Trimming only tests whether there is anything but white space. The content itself is saved
      // untrimmed.
      const content = trimmedText(offer.content) && asText(offer.content)
      // Content from the backend comes first, then this page's timings, and a bare path counts
      // only when the page has none. With a path, no content and 3 events, the 3 events are saved
      // and the count is 3; with 0 events the path is downloaded and the backend's count is
      // answered. With nothing at all, an empty list is saved.
      const isOfBackend = content || (!events.length && path)
      if (!content && isOfBackend) savePrepared(name, path)
      else saveText(name, content || pretty(events), JSON_TYPE)
      return {
        success: true as const,
        canceled: false,
        count: isOfBackend ? (finiteNumber(offer.count) ?? 0) : events.length,
      }
    }),
  } satisfies WebMembers
}

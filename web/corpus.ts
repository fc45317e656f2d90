import type { AnswerOf, Envelope, RequestMember } from '@shared/channels'
import { asList, asRecord, asText, recordList, trimmedList, trimmedText } from '@shared/values'
import type { WebContext } from './core/context'
import { createReads } from './core/reads'
import type { Fence } from './core/session-scope'
import { pickScopedBrowserFiles } from './files/choose-files'
import { downloadBrowserPath } from './files/downloads'
import { pickStagedFiles } from './files/pick-staged'
import type { WebMembers } from './members'

const CORPUS = '/api/vq-web/corpus'
const NOVEL_FILES = '.txt,.md,.docx,.epub'
const OUTLINE_FILES = '.txt,.md,.docx'
/** The backend names what the desktop offers next. A browser has no 完整拆解. */
const NEXT_ON_THE_DESKTOP = '待选择完整拆解或风格指纹'
const NEXT_HERE = '待选择拆情节或风格指纹'

/** The library of other works. Their files come out of the browser, and the backend reads them. */
export function createCorpusMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, runLong, captureFence, assertFence, notify } = context
  const { dataOf, failed, failure, ok } = context
  const { read, remove } = createReads(context)
  const stagedFiles = context.stagedBrowserFiles
  // Sets a failed import apart from one where nothing was chosen, which answers canceled: true.
  const refuse = (error: unknown) => ({ canceled: false, ...failed(error) })

  /** Also tells the page how the books have ended, which it may not have heard over its stream. */
  async function upload(action: string, field: string, files: File[], payload: object, fence: Fence) {
    const body = new FormData()
    // The files keep their order under one repeated field; the batch import matches results to
    // them by position.
    for (const file of files) body.append(field, file)
    body.append('action', action)
    body.append('payload', JSON.stringify(payload))
    const projectId = trimmedText(asRecord(payload).projectId) || undefined
    const answer = await runLong('', async () =>
      readRawJson(await rawRequest(CORPUS, { method: 'POST', body, projectId }, fence), fence),
    )
    const data = dataOf(answer)
    // A list beside the data wins over one inside it, even when empty, since only null or
    // undefined falls through.
    for (const progress of recordList(asRecord(answer).progressEvents ?? asRecord(data).progressEvents)) {
      assertFence(fence)
      const message = asText(progress.message).replace(NEXT_ON_THE_DESKTOP, NEXT_HERE)
      // The message stands after the spread so that the reworded text replaces that of the
      // backend.
      notify('onReferenceImportProgress', { ...progress, message }, fence)
    }
    return data
  }

  async function pickAndUpload<M extends RequestMember>(member: M, accept: string, payload: object) {
    // Taken before the picker opens, as the session may change while the author is still choosing.
    const fence = captureFence()
    try {
      const files = await pickScopedBrowserFiles(context, fence, { accept })
      if (!files.length) return { success: true, canceled: true } as AnswerOf<M>
      const result = await upload(member, 'file', files, payload, fence)
      return { success: true, canceled: false, result } as unknown as AnswerOf<M>
    } catch (error) {
      return refuse(error)
    }
  }

  return {
    async pickReferenceNovelFiles() {
      const picked = await pickStagedFiles(context, NOVEL_FILES)
      if (!picked.success) return picked
      const files = picked.files.map(({ filePath, file }) => ({ filePath, fileName: file.name, size: file.size }))
      return { ...picked, files }
    },
    importReferenceNovel: (payload) => pickAndUpload('importReferenceNovel', NOVEL_FILES, payload),
    importReferenceEpisodeOutline: (payload) => pickAndUpload('importReferenceEpisodeOutline', OUTLINE_FILES, payload),

    async importReferenceNovelBatch(payload) {
      const fence = captureFence()
      const paths = trimmedList(payload.filePaths).filter((path) => path.startsWith('web-file://'))
      const scope = { ...fence, projectId: trimmedText(payload.projectId) }
      try {
        assertFence(fence)
        const files = paths.map((path) => stagedFiles.getStagedBrowserFile(path, scope))
        // One file that is gone stops the whole batch before anything is sent. The catch below
        // turns this into an ordinary answer.
        if (!files.every((file) => file !== undefined)) throw new Error('选中的文件已经失效，请清空后重新选择。')
        const answer = await upload('importBatch', 'files', files, payload, fence)
        const results = asList(asRecord(answer).results ?? answer)
        // One that brought no book may be sent again.
        for (const [at, path] of paths.entries())
          if (asRecord(results[at]).success === true) stagedFiles.releaseStagedBrowserFile(path)
        // Success means that the batch was answered; whether a single book came in is told by its
        // own entry in results.
        return { success: true, canceled: false, results } as AnswerOf<'importReferenceNovelBatch'>
      } catch (error) {
        return refuse(error)
      }
    },

    async readReferenceNovelText(refId) {
      const answer = await read<Envelope<{ result?: unknown }>>({
        path: '/corpus',
        fields: { action: 'readText', refId },
        needs: ['refId'],
      })
      if (!answer.success) return answer
      const { result } = answer
      return { success: true, content: asText(asRecord(result).content ?? result) }
    },
    async downloadDeconstructionOriginal(payload) {
      // The action comes last so that no field of the payload can replace it.
      const answer = await request(CORPUS, 'POST', { ...payload, action: 'downloadOriginal' })
      if (!answer.ok) return failure(answer)
      const { downloadUrl, fileName, filePath } = asRecord(dataOf(answer.data))
      const address = trimmedText(downloadUrl)
      // Without an address no download is started, and the answer still succeeds with the file
      // path alone.
      if (address && !downloadBrowserPath(trimmedText(fileName) || 'original.txt', address))
        return failed('Browser download is unavailable for this file')
      return ok({ filePath: asText(filePath) })
    },
    deleteDeconstructionCloudBook: (cloudBookId) =>
      remove({ path: '/corpus', fields: { cloudBookId }, needs: ['cloudBookId'] }),
  } satisfies WebMembers
}

/*
 * Lets the author pick a file and has the backend make something of it. `withFile` holds the frame
 * for the simple imports: fence, choice, reading, and one shape for success, cancelling and
 * failure. An archive takes two calls: inspecting it keeps the file staged under a path, and
 * importing finds it again by that path. The fence of the call goes with the uploads, so a file is
 * tied to the session in which it was chosen.
 */
import type { AnswerOf, RequestMember } from '@shared/channels'
import { asRecord, isRecord, parseJson, trimmedText, type UnknownRecord } from '@shared/values'
import type { WebContext } from './core/context'
import type { Fence } from './core/session-scope'
import { ARCHIVES } from './exports'
import { pickScopedBrowserFiles } from './files/choose-files'
import type { WebMembers } from './members'

/** A larger file would keep the page busy. */
const MAX_JSON_PARSED_HERE = 2 * 2 ** 20

const ARCHIVE_FILES = '.pvan,.zip'
const TEXT_FILES = '.txt,.md,.docx,.epub'

/** The author chooses a file in the browser, and the backend reads it. */
export function createImportMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, captureFence, assertFence, dataOf, failed, required } = context
  const files = context.stagedBrowserFiles

  /** Has the author choose a file and answers what `read` makes of it. */
  async function withFile<Member extends RequestMember>(
    accept: string,
    read: (file: File, fence: Fence) => Promise<object>,
  ): Promise<AnswerOf<Member>> {
    // Captured before the dialog opens, since the session can change while the author is choosing.
    const fence = captureFence()
    try {
      const [file] = await pickScopedBrowserFiles(context, fence, { accept })
      // No file means that the author backed out. This answer has no error, while a real failure
      // below says canceled: false.
      if (!file) return { success: false, canceled: true }
      return { success: true, canceled: false, ...(await read(file, fence)) } as AnswerOf<Member>
    } catch (error) {
      return { canceled: false, ...failed(error) }
    }
  }

  // The file and the action are separate form fields, and the payload travels as JSON text. Errors
  // are thrown, for the callers to turn into an answer.
  async function upload(action: RequestMember, file: File, fence: Fence, payload?: object): Promise<UnknownRecord> {
    const body = new FormData()
    body.append('file', file)
    body.append('action', action)
    if (payload) body.append('payload', JSON.stringify(payload))
    const projectId = trimmedText(asRecord(payload).projectId) || undefined
    const response = await rawRequest(ARCHIVES, { method: 'POST', body, projectId }, fence)
    return asRecord(dataOf(await readRawJson(response, fence)))
  }

  async function readJson(file: File, fence: Fence) {
    // The limit is 2 * 1048576 = 2097152 bytes. A file of exactly that size is still parsed here;
    // one byte more and it is uploaded whole.
    if (file.size > MAX_JSON_PARSED_HERE) {
      const answer = await upload('importJson', file, fence)
      return { payload: answer.payload ?? answer, meta: answer.meta ?? null }
    }
    const data = parseJson(await file.text())
    // Reading the file takes time, so the session is checked again before its content is sent.
    assertFence(fence)
    if (data === undefined) throw new Error('文件不是有效的 JSON 格式。')
    const body = { action: 'importJson', fileName: file.name, data }
    const answer = await request(ARCHIVES, 'POST', body, undefined, fence)
    if (!answer.ok) throw answer.error
    const { payload, meta } = asRecord(dataOf(answer.data))
    const own = asRecord(data)
    // The backend's version comes first, then a `payload` inside the file, then the whole file. If
    // the backend returns neither field, {"payload": {"a": 1}} gives {"a": 1} with meta null, and
    // {"a": 1} gives itself.
    return { payload: payload ?? own.payload ?? data, meta: meta ?? own.meta ?? null }
  }

  async function inspect(file: File, fence: Fence) {
    const { filePath, preview } = await upload('inspectProjectArchive', file, fence)
    // The file is kept after the inspection, so that the author need not choose it again for the
    // import.
    const staged = files.stageBrowserFile(file, fence)
    const known = trimmedText(filePath)
    // The backend's path leads to the same file, because the import looks it up by whichever path
    // the page was given.
    files.aliasStagedBrowserFile(known, file, fence)
    const place = known || staged
    // The preview gets the same path as the answer, so either can be handed to the import.
    return { filePath: place, preview: isRecord(preview) ? { ...preview, filePath: place } : preview }
  }

  const importText = <Member extends 'importChapterText' | 'importOutlineText'>(member: Member, payload: object) =>
    withFile<Member>(TEXT_FILES, async (file, fence) => ({ result: await upload(member, file, fence, payload) }))

  return {
    importJson: () => withFile<'importJson'>('.json,application/json', readJson),
    inspectProjectArchive: () => withFile<'inspectProjectArchive'>(ARCHIVE_FILES, inspect),
    importChapterText: (payload) => importText('importChapterText', payload),
    importOutlineText: (payload) => importText('importOutlineText', payload),

    async importProjectArchive(payload) {
      const filePath = trimmedText(payload.filePath)
      if (!filePath) return required('filePath')
      const fence = captureFence()
      const projectId = trimmedText(asRecord(payload).projectId) || undefined
      // Looked up for this session and project, so a file staged for another one is not found
      // here.
      const file = files.getStagedBrowserFile(filePath, { ...fence, projectId })
      try {
        // A path that belongs to a staged file but gives none in this scope has expired. It must
        // not fall through to the request below, which sends just the path and no file.
        if (!file && (filePath.startsWith('web-file://') || files.getStagedBrowserFile(filePath)))
          throw new Error('选中的归档已经失效，请重新选择。')
        if (file) {
          const { selectedProjectId } = await upload('importProjectArchive', file, fence, payload)
          // Released only once the upload has worked, so after a failure the same path can be
          // tried again.
          files.releaseStagedBrowserFile(filePath)
          return { success: true, canceled: false, selectedProjectId: trimmedText(selectedProjectId) }
        }
        // Any other path is left for the backend to resolve.
        const body = { ...payload, action: 'importProjectArchive' }
        const answer = await request(ARCHIVES, 'POST', body, projectId, fence)
        if (!answer.ok) throw answer.error
        const { selectedProjectId } = asRecord(dataOf(answer.data))
        return { success: true, canceled: false, selectedProjectId: trimmedText(selectedProjectId) }
      } catch (error) {
        return { canceled: false, ...failed(error) }
      }
    },
  } satisfies WebMembers
}

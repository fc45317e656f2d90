import { validateImportedPayload } from '@main/archives/json-file'
import type { RequestMember, RequestOf } from '@shared/channels'
import { toFileStem } from '@shared/transfer/file-names'
import { asRecord, errorMessage, isRecord, trimmedText } from '@shared/values'
import { fromActionBody } from '@shared/web-edition/action-body'
import { Refusal } from '../http'
import { archiveMigrations, projectIdFor, requestIdOf, spaceIdOf } from './archive-migrations'
import type { WebBackend, WebFamily, WebHandler } from './backend'
import { saveAsDownload } from './downloads'

const importJson: WebHandler = ({ files, fields, answer, relay }) => {
  if (files.length) return relay('importJson', undefined)
  // A small file comes already parsed.
  try {
    return answer.json({ success: true, canceled: false, ...validateImportedPayload(fields.data) })
  } catch (error) {
    return answer.json({ success: false, canceled: false, error: errorMessage(error) })
  }
}

/** Where the upload lay for a moment is nothing to the page. */
const readUpload =
  (
    member: 'inspectProjectArchive' | 'importChapterText' | 'importOutlineText',
    found: 'preview' | 'result',
  ): WebHandler =>
  async ({ files: [file], fields, answer, call }) => {
    if (!file) throw new Refusal(400, '没有收到文件')
    const { answer: read } = await call(member, asRecord(fields.payload))
    const { filePath: _, ...told }: Record<string, unknown> = { ...read }
    const content = told[found]
    await answer.json({ ...told, ...(isRecord(content) && { [found]: { ...content, filePath: file.name } }) })
  }

/** Only what has come with the request is opened: a path that a page names is one of this machine. */
const importProjectArchive: WebHandler = async ({ account, files: [file], fields, relay }) => {
  if (!file) throw new Refusal(400, '请重新选择要导入的归档')
  const { mode, targetProjectId, modules, clientRequestId, tenantId } = asRecord(fields.payload)
  if (tenantId !== undefined && tenantId !== spaceIdOf(account)) throw new Refusal(409, '当前空间已变化，请重新读取')
  await relay('importProjectArchive', {
    filePath: file.path,
    mode,
    targetProjectId,
    modules,
    ...(clientRequestId !== undefined && { newProjectId: projectIdFor(requestIdOf(clientRequestId)) }),
  })
}

/** The host fills a folder, and the browser gets that as one file. */
const saveFolderAsDownload =
  ({ offerDownload }: WebBackend, member: RequestMember, name: (fields: object) => string): WebHandler =>
  async ({ account, fields, answer, call }) => {
    const { answer: saved, savedFiles } = await call(member, fromActionBody(fields) as RequestOf<RequestMember>)
    const [folder] = savedFiles
    const { filePaths: _, directoryPath: __, ...outcome }: Record<string, unknown> = { ...saved }
    if (!saved.success || !folder) return answer.json(outcome)
    const fileName = `${name(fields)}.zip`
    await answer.json({ ...outcome, fileName, directoryPath: fileName, ...offerDownload(account, folder, fileName) })
  }

export function archivesFamily(backend: WebBackend): WebFamily {
  const migrations = archiveMigrations(backend)
  const asDownloads = (...members: RequestMember[]) =>
    Object.fromEntries(members.map((member) => [member, saveAsDownload(backend, member)]))
  return {
    ...migrations,
    actions: {
      ...migrations.actions,
      '/archives': {
        ...asDownloads('exportText', 'exportChapterDocx', 'exportProjectArchive'),
        exportImages: saveFolderAsDownload(backend, 'exportImages', (fields) =>
          toFileStem(`${trimmedText(asRecord(fields).fallbackName)}图片`, '图片'),
        ),
        exportCharacterAssets: saveFolderAsDownload(backend, 'exportCharacterAssets', () => '角色图片与声音'),
        importJson,
        importProjectArchive,
        inspectProjectArchive: readUpload('inspectProjectArchive', 'preview'),
        importChapterText: readUpload('importChapterText', 'result'),
        importOutlineText: readUpload('importOutlineText', 'result'),
      },
      '/exports': asDownloads('exportAiRunLogs', 'exportPerformanceDiagnostics'),
    },
  }
}

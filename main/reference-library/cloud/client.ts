/*
 * Moves deconstructed works between the workspace and the cloud: it lists, submits, downloads and
 * removes books, and fetches their raw texts separately. `submit` sends a package together with
 * the text if there is one, whereas `download` returns checked records and writes nothing. Texts
 * come in through `keepOriginal`, either on request or from `bringOriginal` when a file is about
 * to be read. The functions share no state between calls; what links a local work to its book is
 * the remote metadata stored with it.
 */
import { existsSync } from 'node:fs'
import { referenceNovelPath } from '@main/asset-files/reference-texts'
import { discardBody, readErrorText, readJson } from '@main/cloud/answers'
import type { CloudFetch } from '@main/cloud/fetch'
import type { CloudRequestInit } from '@main/cloud/transport/request'
import { sha256Of } from '@main/support/file-digests'
import { unlessMissing } from '@main/support/missing'
import { statement } from '@main/workspace/rows/statements'
import type { WorkspaceStore } from '@main/workspace/store'
import { workOfReferenceOriginal } from '@shared/cloud-sync/asset-paths'
import type {
  DeconstructedWork,
  DeconstructionCatalogEntry,
  DeconstructionOriginalRequest,
  DeconstructionUploadResult,
} from '@shared/reference-library/cloud-types'
import { isPlainFileName } from '@shared/transfer/file-names'
import { asRecord, asText, parseJson, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { buildPackage, fingerprintState, type OriginalAttachment } from './package'
import { openReceivedPackage } from './received-package'

export interface DeconstructionCloudDeps {
  cloudFetch: CloudFetch
  appVersion: string
  workspace: Pick<
    WorkspaceStore,
    'dataDirectory' | 'referenceTexts' | 'ensureWorkspaceDb' | 'getLatestWorkspaceSnapshot' | 'steps'
  >
}

const bookPath = (cloudBookId: string) => `/api/deconstruction/books/${encodeURIComponent(cloudBookId)}`

const ORIGINAL_FAILED = '获取原文附件失败'
/** The book is gone, was taken down, or has no text any more: then nobody can deliver it. */
const GONE = [404, 410]

/**
 * The package travels as JSON and the text as a part of its own. Without a text that part is left
 * out altogether instead of being sent empty.
 */
function packageForm(built: object, original: Buffer | undefined): FormData {
  const form = new FormData()
  form.set('package', new Blob([JSON.stringify(built)], { type: 'application/json' }), 'package.pvankb')
  if (original) {
    const type = 'text/plain;charset=utf-8'
    form.set('original', new Blob([new Uint8Array(original)], { type }), 'original.txt')
  }
  return form
}

/** Whether a work that was fetched has documents by now that did not come with it. */
const isContinuedHere = ({ referenceWork, knowledgeDocuments }: DeconstructedWork) =>
  !!referenceWork.metadata.downloadedAt && knowledgeDocuments.some(({ metadata }) => !metadata.downloadedAt)

/** Another account's book stays as it is: whoever went on with it shares the result as a book of their own. */
const asOwnBook = ({ referenceWork, knowledgeDocuments }: DeconstructedWork): DeconstructedWork => ({
  referenceWork: { ...referenceWork, metadata: { ...referenceWork.metadata, remoteBookId: '' } },
  knowledgeDocuments,
})

const isCatalogEntry = (entry: UnknownRecord): entry is UnknownRecord & DeconstructionCatalogEntry =>
  typeof entry.cloudBookId === 'string'

export type DeconstructionCloud = ReturnType<typeof createDeconstructionCloud>

/** The library of taken-apart works that all accounts share. Every request needs a signed-in account. */
export function createDeconstructionCloud({ cloudFetch, appVersion, workspace }: DeconstructionCloudDeps) {
  /** `failure` begins the message of an answer that is no success. */
  async function accepted(response: Response, failure: string): Promise<Response> {
    // The cloud's own reason follows the prefix, so a refused deletion reads 删除云端拆书包失败：… and ends
    // with what the cloud said.
    if (!response.ok) throw new Error(`${failure}：${await readErrorText(response)}`)
    return response
  }
  const request = async (path: string, failure: string, init?: CloudRequestInit) =>
    accepted(await cloudFetch(path, init), failure)

  const readRecord = async (response: Response) => asRecord(await readJson(response))

  async function fetchCatalog(): Promise<DeconstructionCatalogEntry[]> {
    const { catalog, items } = await readRecord(await request('/api/deconstruction/catalog', '读取云端拆书库失败'))
    // The list is taken under either name, `catalog` first. An entry without a text `cloudBookId`
    // is dropped, since no other call could address it, and the rest of the list stays usable.
    return recordList(catalog ?? items).filter(isCatalogEntry)
  }

  async function readOriginal(workId: string): Promise<Buffer | undefined> {
    // The id names a file, so one that is not a plain file name is never looked up and counts as
    // having no text.
    if (!isPlainFileName(workId)) return undefined
    // This read can set off `bringOriginal`, which fetches the text of a downloaded book first.
    // Otherwise sharing such a book again would send it without its text.
    const text = await unlessMissing(workspace.referenceTexts.read(workId))
    return text === undefined ? undefined : Buffer.from(text)
  }

  async function submit(work: DeconstructedWork): Promise<DeconstructionUploadResult> {
    const original = await readOriginal(work.referenceWork.id)
    // The size counts bytes, not characters: 渡口 is 2 characters but 6 bytes in UTF-8.
    const attachment: OriginalAttachment = original
      ? { exists: true, size: original.length, hash: sha256Of(original) }
      : { exists: false, size: 0, hash: '' }
    // Each try builds its package anew, because the book id is part of the content hash and a
    // changed id needs a changed hash.
    async function send(sent: DeconstructedWork) {
      const built = buildPackage(sent, attachment, appVersion)
      const body = packageForm(built, original)
      return { built, response: await cloudFetch('/api/deconstruction/submissions', { method: 'POST', body }) }
    }
    const first = await send(work)
    // A 403 alone is no reason to try again. Only a fetched work that has gained documents here
    // may become a separate book; an unchanged one keeps the refusal as its error.
    const isOthers = first.response.status === 403 && isContinuedHere(work)
    if (isOthers) await discardBody(first.response)
    // With the work's book id blanked, `cloudBookIdOf` derives a new one from title, file name and
    // documents. There is no third try: a refusal of the second is thrown below.
    const { built, response } = isOthers ? await send(asOwnBook(work)) : first
    const answer = await readRecord(await accepted(response, '云端共享失败'))
    // What the cloud answers goes first, and the values computed here fill in for a blank id or
    // hash.
    return {
      cloudBookId: trimmedText(answer.cloudBookId) || built.cloudBookId,
      contentHash: trimmedText(answer.contentHash) || built.contentHash,
      originalUploaded: Boolean(answer.originalUploaded),
      originalHash: attachment.hash,
      originalSize: attachment.size,
      ...fingerprintState(work.knowledgeDocuments),
    }
  }

  async function download(cloudBookId: string): Promise<DeconstructedWork> {
    const received = await readRecord(await request(`${bookPath(cloudBookId)}/package`, '下载拆书包失败'))
    await workspace.ensureWorkspaceDb()
    const held = workspace.getLatestWorkspaceSnapshot()
    // The held records decide which project ids and long-text links survive. Without a snapshot
    // the lists are empty, so a project id that the uploader set is blanked.
    return openReceivedPackage(received, held ?? { projects: [], referenceWorks: [], knowledgeDocuments: [] })
  }

  // The status is left unchecked because the callers differ: an explicit download throws on every
  // failure, while `bringOriginal` puts up with a text that is gone.
  const requestOriginal = (cloudBookId: string) =>
    cloudFetch(`${bookPath(cloudBookId)}/original-token`, { method: 'POST', headers: { Accept: 'application/json' } })

  async function keepOriginal(
    response: Response,
    { referenceWorkId, expectedHash }: Omit<DeconstructionOriginalRequest, 'cloudBookId'>,
  ) {
    const content = asText((await readRecord(await accepted(response, ORIGINAL_FAILED))).content)
    // Trimming serves this test alone. The text is hashed and stored as it came, or leading blanks
    // and the last line break would be lost and the hash would differ.
    if (!content.trim()) throw new Error('云端原文附件为空。')
    if (expectedHash && sha256Of(content) !== expectedHash) throw new Error('原文附件校验失败，内容 hash 不一致。')
    const filePath = referenceNovelPath(workspace.dataDirectory, referenceWorkId)
    // Writing comes last, so a refused, blank or mismatched answer leaves a text that is already
    // here untouched.
    await workspace.referenceTexts.write(referenceWorkId, content)
    return { filePath }
  }

  const downloadOriginal = async ({ cloudBookId, ...wanted }: DeconstructionOriginalRequest) =>
    keepOriginal(await requestOriginal(cloudBookId), wanted)

  /** A book is fetched without its text, which comes when something is about to read it. */
  async function bringOriginal(localPath: string): Promise<void> {
    const referenceWorkId = workOfReferenceOriginal(localPath)
    // A text that exists is never replaced from here, and reading any other file costs no request.
    if (!referenceWorkId || existsSync(referenceNovelPath(workspace.dataDirectory, referenceWorkId))) return
    const db = await workspace.ensureWorkspaceDb()
    const stored = statement(db, 'SELECT metadata_json FROM reference_works WHERE id = ?').get(referenceWorkId)
    const { remoteBookId, hasOriginalAttachment, originalAttachmentHash } = asRecord(parseJson(stored?.metadata_json))
    const cloudBookId = trimmedText(remoteBookId)
    if (!cloudBookId || hasOriginalAttachment !== true) return
    const response = await requestOriginal(cloudBookId)
    // A text nobody can deliver is simply missing, so the work can still be submitted without it.
    // Other failures, such as a 500, go on to `keepOriginal` and throw.
    if (GONE.includes(response.status)) return discardBody(response)
    await keepOriginal(response, { referenceWorkId, expectedHash: trimmedText(originalAttachmentHash) })
  }

  async function remove(cloudBookId: string): Promise<void> {
    const path = `/api/admin/deconstruction/books/${encodeURIComponent(cloudBookId)}`
    await discardBody(await request(path, '删除云端拆书包失败', { method: 'DELETE' }))
  }

  return { fetchCatalog, submit, download, downloadOriginal, bringOriginal, remove }
}

/*
 * Gives the page its video calls: picking files, uploading them, submitting and cancelling jobs,
 * listing jobs and managing archives. Picking hands out paths of files staged in the browser;
 * uploading turns such paths into receipts, and submitting sends a job payload that names the same
 * paths. Uploads and submissions share a map of receipts, which the first fills and the second
 * empties. A fence captured at the start of either call ties its requests and its receipt keys to
 * one session.
 */
import type { AnswerOf, RequestMember } from '@shared/channels'
import type { JsonText } from '@shared/channels/video-analysis'
import { asRecord, asText, isRecord, recordList, trimmedText, type UnknownRecord } from '@shared/values'
import { videoFaultOf } from '@shared/video-analysis/file-limits'
import type { VideoUploadReceipt } from '@shared/video-analysis/types'
import type { WebContext } from './core/context'
import type { Fence } from './core/session-scope'
import { pickStagedFiles } from './files/pick-staged'
import type { WebMembers } from './members'
import { getWebBillingProjectContext } from './transport/billing'
import type { WebResult } from './transport/http-error'

const ROOT = '/api/desktop/video-analysis'
const JOBS = `${ROOT}/jobs`
const VIDEO = 'video/mp4'

/** Pages send their requests as text. Throws for one that is none. */
const readPayload = (payload: unknown) => asRecord(typeof payload === 'string' ? JSON.parse(payload) : payload)

/** The service that watches videos belongs to the cloud, and takes them from the browser itself. */
export function createVideoAnalysisMembers(context: WebContext) {
  const { request, rawRequest, readRawJson, runLong, captureFence, isFenceValid, stagedBrowserFiles } = context
  const { dataOf, failed, failure, ok, required, staleResult, queryString } = context

  /** A file that the cloud has is not sent again when a later one fails. */
  const receipts = new Map<string, VideoUploadReceipt>()
  // Uploading and submitting must build the same key, or a spent receipt would stay behind. JSON
  // keeps the parts apart whatever characters they contain, and writes a missing archiveId as
  // null: epoch 3, no archive, project p1 and path f give [3,null,"p1","f"].
  const keyOf = ({ epoch }: Fence, archiveId: unknown, projectId: string, filePath: string) =>
    JSON.stringify([epoch, archiveId, projectId, filePath])
  // A blank projectId falls back to the project of the billing context. The receipt keys contain
  // the result, so both users of the keys resolve it here.
  const projectOf = ({ projectId }: UnknownRecord) => trimmedText(projectId) || getWebBillingProjectContext().projectId

  const answered = <M extends RequestMember>(answer: WebResult) =>
    (answer.ok ? ok(dataOf(answer.data)) : failure(answer)) as AnswerOf<M>
  const change =
    <M extends RequestMember>(action: string) =>
    async (text: JsonText<object>): Promise<AnswerOf<M>> => {
      try {
        // The action comes after the payload, so a field of that name in the page's text cannot
        // change which operation runs. Reading the text happens inside the try, which turns
        // malformed JSON into a failed answer.
        return answered<M>(await request(JOBS, 'POST', { ...readPayload(text), action }))
      } catch (error) {
        return failed(error)
      }
    }

  // Uploads one staged file and returns its receipt, or throws; the caller turns the throw into a
  // failed answer.
  async function send(given: UnknownRecord, archiveId: unknown, projectId: string, fence: Fence) {
    const filePath = trimmedText(given.filePath)
    const key = keyOf(fence, archiveId, projectId, filePath)
    const known = receipts.get(key)
    if (known) return known
    const file = stagedBrowserFiles.getStagedBrowserFile(filePath, fence)
    if (!file) throw new Error('选中的视频已经失效，请重新选择。')
    // Blank names and types fall back to the staged file, but a given size of 0 is kept, because
    // ?? replaces nothing except null and undefined.
    const about = {
      fileName: trimmedText(given.fileName) || file.name,
      size: Number(given.size ?? file.size),
      mimeType: trimmedText(given.mimeType) || file.type || VIDEO,
    }
    // The request body is the bare file, so everything said about it travels in the query.
    const address = `${ROOT}/direct-upload?${queryString({ archiveId, projectId, ...about })}`
    const headers = { 'content-type': about.mimeType }
    const answer = await runLong('', async () =>
      readRawJson(await rawRequest(address, { method: 'POST', body: file, headers, projectId }, fence), fence),
    )
    const { upload, result } = asRecord(answer)
    // The receipt fields may sit under upload, under result or at the top of the answer; the first
    // of these that is present is used.
    const { objectKey, uploadId, fileHash } = asRecord(upload ?? result ?? answer)
    if (!trimmedText(objectKey)) throw new Error('Video upload response is missing objectKey')
    const receipt = {
      filePath,
      ...about,
      uploadId: asText(uploadId),
      objectKey: trimmedText(objectKey),
      fileHash: asText(fileHash),
    }
    // Stored after the objectKey check, so an upload that threw leaves no receipt and is sent
    // again next time.
    receipts.set(key, receipt)
    return receipt
  }

  return {
    async pickVideoFiles() {
      const picked = await pickStagedFiles(context, 'video/*')
      if (!picked.success) return picked
      const faults = picked.files.flatMap(({ file }) => videoFaultOf(file.name, file.size) ?? [])
      if (faults.length > 0) {
        // One unsuitable file rejects the whole selection: with three picked and one at fault, all
        // three are released, since the page receives no paths by which it could use the others.
        for (const { filePath } of picked.files) stagedBrowserFiles.releaseStagedBrowserFile(filePath)
        return { success: false, canceled: false, error: faults.join('\n'), files: [] }
      }
      const files = picked.files.map(({ filePath, file }) => ({
        filePath,
        fileName: file.name,
        size: file.size,
        mimeType: file.type || VIDEO,
      }))
      return { ...picked, files }
    },

    async createVideoAnalysisUploads(text) {
      const fence = captureFence()
      if (!isFenceValid(fence)) return staleResult()
      let payload: UnknownRecord
      try {
        payload = readPayload(text)
      } catch {
        return failed('Invalid upload payload')
      }
      const files = recordList(payload.files)
      if (!files.length) return required('files')
      const sent: VideoUploadReceipt[] = []
      try {
        // One file at a time, in the order given. If the second of three fails, the third is not
        // tried and the answer carries no receipts, but the first one's stays in the map for the
        // next call.
        for (const file of files) sent.push(await send(file, payload.archiveId, projectOf(payload), fence))
        return ok(sent)
      } catch (error) {
        return failed(error)
      }
    },

    async submitVideoAnalysisJobs(text) {
      const fence = captureFence()
      let payload: UnknownRecord
      try {
        payload = readPayload(text)
      } catch (error) {
        return failed(error)
      }
      const projectId = projectOf(payload)
      const answer = await request(JOBS, 'POST', payload, projectId, fence)
      const paths = recordList(payload.files).map(({ filePath }) => trimmedText(filePath))
      // The cloud keeps no video beyond its submission, whether that went through or not.
      for (const filePath of paths) receipts.delete(keyOf(fence, payload.archiveId, projectId, filePath))
      // The early returns from here on leave the staged files in place, so after a refusal the
      // same paths can be uploaded again under new receipts.
      if (!answer.ok) return failure(answer)
      if (!isFenceValid(fence)) return staleResult()
      const { jobs } = asRecord(dataOf(answer.data))
      const isJob = (job: unknown) => isRecord(job) && trimmedText(job.jobId) !== ''
      // An empty list, or a single job without a jobId, fails the whole answer, as the page could
      // not follow or cancel such a job.
      if (!Array.isArray(jobs) || !jobs.length || !jobs.every(isJob))
        return failed('Invalid video analysis job submission response')
      for (const filePath of paths) stagedBrowserFiles.releaseStagedBrowserFile(filePath)
      return answered<'submitVideoAnalysisJobs'>(answer)
    },

    async listVideoAnalysisJobs(text) {
      try {
        const { archiveId, status, limit } = readPayload(text)
        return answered<'listVideoAnalysisJobs'>(await request(`${JOBS}?${queryString({ archiveId, status, limit })}`))
      } catch (error) {
        return failed(error)
      }
    },
    async cancelVideoAnalysisJob(jobId) {
      const id = trimmedText(jobId)
      if (!id) return required('jobId')
      // Encoding keeps the id within one path segment: a/b becomes a%2Fb.
      return answered<'cancelVideoAnalysisJob'>(await request(`${JOBS}/${encodeURIComponent(id)}/cancel`, 'POST', {}))
    },

    listVideoAnalysisArchives: async () =>
      answered<'listVideoAnalysisArchives'>(await request(JOBS, 'POST', { action: 'list-archives' })),
    createVideoAnalysisArchive: change<'createVideoAnalysisArchive'>('create-archive'),
    renameVideoAnalysisArchive: change<'renameVideoAnalysisArchive'>('rename-archive'),
    deleteVideoAnalysisArchive: change<'deleteVideoAnalysisArchive'>('delete-archive'),
  } satisfies WebMembers
}

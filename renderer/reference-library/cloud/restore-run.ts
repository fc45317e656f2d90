import { platformApi } from '@renderer/platform/api'
import { adaptationBookId, readPackagedRun } from '@shared/adaptation/run-document'
import type { DeconstructedWork } from '@shared/reference-library/cloud-types'
import { trimmedText } from '@shared/values'

/** Stores the run that a package carries, and answers whether the work now has it. */
export async function restorePackagedRun({ referenceWork, knowledgeDocuments }: DeconstructedWork): Promise<boolean> {
  const run = readPackagedRun(knowledgeDocuments, referenceWork.id)
  if (!run) return false
  const held = await platformApi.getAdaptationRun({ runId: run.id })
  if (!held.success) throw new Error(held.error || '保存云端改编运行记录失败')
  if (held.result) {
    // Other people name their runs: one must not replace that of another work.
    if (held.result.referenceWorkId !== run.referenceWorkId) return false
    // What was edited here since stays, and so does a run that somebody else went on with under its name.
    const isSameBook = referenceWork.metadata.remoteBookId === adaptationBookId(run.id)
    if (!isSameBook || !(Date.parse(run.updatedAt) > Date.parse(held.result.updatedAt))) return true
  }
  const answer = await platformApi.saveAdaptationRun({ run })
  if (!answer.success) throw new Error(answer.error || '保存云端改编运行记录失败')
  return true
}

/** Sees that the text to which a restored run refers is here. Without it the results can still be read. */
export async function fetchTextOfRun(
  { referenceWork: { id, metadata } }: DeconstructedWork,
  cloudBookId: string,
  warn: (text: string) => unknown,
): Promise<void> {
  const bookId = trimmedText(metadata.remoteBookId) || cloudBookId.trim()
  if (metadata.hasOriginalAttachment !== true || !bookId) return
  const stored = await platformApi.readReferenceNovelText(id)
  if (stored.success) return
  const expectedHash = trimmedText(metadata.originalAttachmentHash)
  const request = { cloudBookId: bookId, referenceWorkId: id, expectedHash }
  const answer = await platformApi.downloadDeconstructionOriginal(request)
  if (!answer.success) warn(`改编运行已恢复，但原文附件未能下载：${answer.error || '未知错误'}`)
}

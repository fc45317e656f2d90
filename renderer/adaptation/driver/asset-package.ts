import { platformApi } from '@renderer/platform/api'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { isSameValue, nowIso, trimmedText } from '@shared/values'
import type { AdaptationSession } from './session'

function assetPackageText(run: AdaptationRun): string {
  return JSON.stringify({ exportedAt: nowIso(), sourceContentHash: run.sourceContentHash, run }, null, 2)
}

/** Answers the name of the file. */
export function downloadAssetPackage(run: AdaptationRun): string {
  const blob = new Blob([assetPackageText(run)], { type: 'application/json;charset=utf-8' })
  const link = document.createElement('a')
  link.href = URL.createObjectURL(blob)
  const name = `${run.sourceTitle}-80集改编资产包.json`
  link.download = name
  link.click()
  URL.revokeObjectURL(link.href)
  return name
}

/** Shares the run with its text and documents. */
export async function uploadRun(session: AdaptationSession): Promise<void> {
  const { store, run, referenceWork, messages, persist, keepUp } = session
  const sent = run.value
  if (!sent || !referenceWork.value) return
  const answer = await platformApi.submitAdaptationDeconstructionCloudPackage({
    run: sent,
    referenceWork: referenceWork.value,
    knowledgeDocuments: store.knowledgeDocuments.filter(
      ({ metadata }) => trimmedText(metadata.adaptationRunId) === sent.id,
    ),
  })
  if (!answer.success) throw new Error(answer.error || '上传云端改编资产包失败')
  const { cloudBookId, contentHash, originalUploaded } = answer.result
  // The page may have been left, and the run been edited on the next one.
  await keepUp({ id: sent.id })
  // A run that was changed meanwhile is not what the cloud has. Being saved is no change.
  if (isSameValue(run.value, { ...sent, updatedAt: run.value?.updatedAt })) {
    run.value = { ...sent, cloudBookId, cloudContentHash: contentHash, cloudUpdatedAt: nowIso() }
    await persist()
  }
  if (originalUploaded) messages.success('改编资产包已上传云端，其他用户可下载原文和运行记录后继续拆书。')
  else messages.warning('改编资产包已上传，但未包含原文附件；其他用户可查看结果，继续 AI 拆解前需导入同一份原文。')
}

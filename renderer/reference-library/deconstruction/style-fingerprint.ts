import { ANSWER_CUT, requestAi } from '@renderer/ai/client'
import { roomOnLine } from '@renderer/ai/context/rooms'
import type { Confirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { isStyleFingerprintKnowledgeDocument } from '@shared/knowledge/reference-documents'
import { resolveRequestedWorkKind } from '@shared/reference-library/plot-text'
import { withoutWhitespace } from '@shared/text/plain-text'
import { errorMessage } from '@shared/values'
import { isAssetBusy, whileAssetBusy } from '../asset-marks'
import {
  finishReferenceOperationProgress,
  startReferenceOperationProgress,
  updateReferenceOperationProgress,
} from '../operations'
import { buildAiProjectContext } from '../project-context'
import type { RunMessages } from './messages'
import { readOriginalText } from './original-text'
import { mergeProducedKnowledgeDocuments } from './produced-documents'

const MAX_SAMPLE_LENGTH = 80_000
const SAMPLE_BLOCK_LENGTH = 6000
const FINGERPRINT_FAILED = 'AI 风格指纹提取失败'
const NOTHING_SAVED = 'AI 已返回结果，但没有写入风格指纹知识文档。请切换到支持工具调用的模型后重试。'
const ORIGINAL = {
  isUsable: (text: string) => text !== '',
  missing: '未找到该参考作品的原文存档，请重新导入参考作品或剧本。',
  unreadable: '原文附件已下载，但本地读取失败。',
}

async function extract(asset: ReferenceAssetLibrary, text: string, messages: RunMessages): Promise<void> {
  const project = buildAiProjectContext(useAppStore())
  const sourceText = text.slice(0, roomOnLine(MAX_SAMPLE_LENGTH))
  const blockCount = Math.max(1, Math.ceil(withoutWhitespace(sourceText).length / SAMPLE_BLOCK_LENGTH))
  const operation = startReferenceOperationProgress({
    kind: 'fingerprint',
    referenceWorkId: asset.id,
    title: `风格指纹《${asset.title}》`,
    phase: '准备样本',
    phaseKey: 'extracting',
    detail: `正在使用约 ${Math.max(1, Math.round(sourceText.length / 10_000))} 万字样本提取风格指纹。`,
    chunkTotal: blockCount,
    chunkUnitLabel: '样本块',
  })
  try {
    updateReferenceOperationProgress(operation, {
      phase: 'AI 提取',
      phaseKey: 'fingerprinting',
      detail: '正在提取作者/剧本风格指纹，并生成可复用画像文档。',
      percent: 50,
      chunkIndex: Math.ceil(blockCount / 2),
      chunkLabel: '风格样本',
    })
    const { result, meta } = await requestAi({
      task: 'style-fingerprint-extract',
      context: {
        ...project,
        referenceWorkId: asset.id,
        referenceTitle: asset.title,
        referenceFileName: asset.fileName,
        referenceGenre: asset.topKeywords.slice(0, 3).join('、'),
        requestedWorkKind: resolveRequestedWorkKind(asset, sourceText),
        sourceText,
      },
      failureText: FINGERPRINT_FAILED,
    })
    const produced = meta.producedKnowledgeDocuments ?? []
    if (produced.length === 0) throw new Error(NOTHING_SAVED)
    updateReferenceOperationProgress(operation, {
      phase: '写入知识库',
      phaseKey: 'saving',
      detail: `正在归档 ${produced.length} 篇风格指纹文档。`,
      percent: 88,
      chunkIndex: blockCount,
    })
    const count = mergeProducedKnowledgeDocuments(produced, asset, project.projectId ?? '')
    if (count === 0) throw new Error(NOTHING_SAVED)
    finishReferenceOperationProgress(operation, 'success', `已完成风格指纹提取，生成/更新 ${count} 篇知识文档。`)
    messages.success(`已完成《${asset.title}》风格指纹提取，新增 ${count} 篇知识文档；需要云端同步时请手动点击上传。`)
    if (result.truncated) messages.info(ANSWER_CUT)
  } catch (error) {
    const reason = errorMessage(error, FINGERPRINT_FAILED)
    finishReferenceOperationProgress(operation, 'error', reason)
    messages.error(reason)
  }
}

const hasFingerprint = ({ relatedDocumentIds }: ReferenceAssetLibrary) =>
  useAppStore().knowledgeDocuments.some(
    (document) => relatedDocumentIds.includes(document.id) && isStyleFingerprintKnowledgeDocument(document),
  )

/** Has the author's way of writing described, so that the work can serve as a main style. */
export async function handleStyleFingerprintExtract(
  asset: ReferenceAssetLibrary,
  messages: RunMessages,
  confirm: Confirm,
): Promise<void> {
  if (isAssetBusy('fingerprint', asset.id)) return void messages.info(`《${asset.title}》风格指纹提取正在进行中。`)
  const question = {
    title: '重新提取风格指纹',
    content: `《${asset.title}》已经有风格指纹。重新提取会再次计费（1 次 AI 调用），并替换现有的指纹。`,
    positiveText: '重新提取',
  }
  if (hasFingerprint(asset) && !(await confirm(question))) return
  await whileAssetBusy('fingerprint', asset.id, async () => {
    try {
      await extract(asset, await readOriginalText(asset, messages, ORIGINAL), messages)
    } catch (error) {
      messages.error(errorMessage(error, FINGERPRINT_FAILED))
    }
  })
}

import type { Confirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { persistResults } from '@renderer/store/persist-results'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { buildImportedEpisodeDocuments, isOutlineDocument, isOutlineRecord } from '@shared/knowledge/outline-documents'
import { buildContiguousEpisodeGroups } from '@shared/reference-library/episode-groups'
import {
  importedOutlineNotes,
  outlineFacts,
  parseEpisodeOutlineDocument,
  reconcileImportedEpisodeOutlines,
} from '@shared/reference-library/episode-outline'
import type { EpisodeOutlineImportResult } from '@shared/reference-library/import-types'
import { errorMessage, nowIso, trimmedText } from '@shared/values'
import { shallowRef } from 'vue'
import { isAssetBusy, whileAssetBusy } from '../asset-marks'
import { projectIdIfKept, replaceReferenceDocuments } from '../deconstruction/library-writes'
import type { RunMessages } from '../deconstruction/messages'
import { readOriginalText } from '../deconstruction/original-text'
import { buildAiProjectContext } from '../project-context'
import { selectReferenceAsset } from '../selection'
import { completeEpisodeOutlineTenBlocks, type OutlineRun } from './ten-episode-blocks'

const IMPORT_FAILED = '集纲导入失败'
const REPARSE_FAILED = '重新解析集纲失败'
const ORIGINAL = {
  isUsable: (text: string) => text.trim() !== '',
  missing: '找不到原始集纲文件，请重新导入',
}

/** From the file dialog until the episodes are filed. Held once for the interface. */
export const isImportingOutline = shallowRef(false)

async function verifyImportedEpisodeOutlines({ referenceWork, episodes, fileName }: EpisodeOutlineImportResult) {
  const stored = await platformApi.readReferenceNovelText(referenceWork.id)
  if (!stored.success || !stored.content.trim()) return { work: referenceWork, episodes, isCorrected: false }
  const own = reconcileImportedEpisodeOutlines(stored.content, fileName || referenceWork.fileName, episodes)
  const metadata = { ...referenceWork.metadata, ...outlineFacts(own.episodes) }
  return {
    work: { ...referenceWork, notes: importedOutlineNotes(own.episodes), metadata },
    episodes: own.episodes,
    isCorrected: own.correctedImportedResult,
  }
}

async function fileEpisodes(run: OutlineRun, failureText: string): Promise<void> {
  const { id } = run.work
  const documents = buildImportedEpisodeDocuments(run, projectIdIfKept(run.project.projectId ?? ''))
  useAppStore().upsertReferenceWork(run.work)
  replaceReferenceDocuments((document) => isOutlineDocument(document, id, 'single'), documents)
  await persistResults(failureText)
  selectReferenceAsset(id, 'plot-single')
}

/** Brings a finished outline into the library. Its ten-episode blocks follow in the background. */
export async function importEpisodeOutline(messages: RunMessages): Promise<void> {
  if (isImportingOutline.value) return
  isImportingOutline.value = true
  try {
    const project = buildAiProjectContext(useAppStore())
    const answer = await platformApi.importReferenceEpisodeOutline({})
    if (answer.canceled) return
    if (!answer.success) throw new Error(answer.error)
    const { work, episodes, isCorrected } = await verifyImportedEpisodeOutlines(answer.result)
    const run: OutlineRun = { work, episodes, importedAt: answer.result.importedAt, project }
    await fileEpisodes(run, IMPORT_FAILED)

    const count = episodes.length
    const correction = isCorrected ? '，并自动纠正旧进程的解析结果' : ''
    messages.success(`已无损导入《${work.title}》${count} 集${correction}，十集情节块正在后台生成。`)
    void whileAssetBusy('outline', work.id, () =>
      completeEpisodeOutlineTenBlocks(run, `${count} 集原始情节块已无损保存`, messages),
    )
  } catch (error) {
    messages.error(errorMessage(error, IMPORT_FAILED))
  } finally {
    isImportingOutline.value = false
  }
}

const workOf = ({ id }: ReferenceAssetLibrary) => useAppStore().referenceWorks.find((work) => work.id === id)

/** Reactive. Documents whose work is gone have no text from which they could be made again. */
export function isEpisodeOutlineAsset(asset: ReferenceAssetLibrary): boolean {
  const work = workOf(asset)
  if (!work || isOutlineRecord(work)) return !!work
  return useAppStore().knowledgeDocuments.some((document) => isOutlineDocument(document, work.id))
}

async function readOutline(asset: ReferenceAssetLibrary, messages: RunMessages) {
  const project = buildAiProjectContext(useAppStore())
  const text = await readOriginalText(asset, messages, ORIGINAL)
  const work = workOf(asset)
  if (!work) throw new Error('找不到集纲参考作品档案')
  const episodes = parseEpisodeOutlineDocument(text, work.fileName)
  if (episodes.length === 0) throw new Error('原始集纲中没有识别到“第1集 / EP01 / Episode 1”等分集标记')
  return { project, work, episodes }
}

const importTimeOf = ({ id }: { id: string }) =>
  useAppStore().knowledgeDocuments.find((document) => isOutlineDocument(document, id, 'single'))?.createdAt ?? ''

/** Reactive. The run that makes the blocks ends with the studio, and at its first failure. */
export function lacksTenEpisodeBlocks(asset: ReferenceAssetLibrary): boolean {
  const work = workOf(asset)
  if (!work || !isOutlineRecord(work) || isAssetBusy('outline', work.id)) return false
  return trimmedText(work.metadata.tenEpisodeBlocksGeneratedAt) < importTimeOf(work)
}

/** Pays only for the blocks that are missing. */
export function continueTenEpisodeBlocks(asset: ReferenceAssetLibrary, messages: RunMessages): Promise<void> {
  return whileAssetBusy('outline', asset.id, async () => {
    try {
      const outline = await readOutline(asset, messages)
      const run = { ...outline, importedAt: importTimeOf(asset) }
      await completeEpisodeOutlineTenBlocks(run, `${run.episodes.length} 集原始情节块都在`, messages)
    } catch (error) {
      messages.error(errorMessage(error, REPARSE_FAILED))
    }
  })
}

/** The blocks of ten are paid for once more. */
async function mayMakeBlocksAgain({ id, title }: ReferenceAssetLibrary, total: number, confirm: Confirm) {
  const hasBlocks = useAppStore().knowledgeDocuments.some((document) => isOutlineDocument(document, id, 'ten'))
  const content = `《${title}》已经有十集情节块。重新解析会再次计费（${total} 次 AI 调用），并替换它们。`
  return !hasBlocks || total < 2 || confirm({ title: '重新解析集纲', content, positiveText: '重新解析' })
}

/** Nothing when the author thinks better of it. */
async function reparse(
  asset: ReferenceAssetLibrary,
  messages: RunMessages,
  confirm: Confirm,
): Promise<OutlineRun | undefined> {
  const { project, work, episodes } = await readOutline(asset, messages)
  if (!(await mayMakeBlocksAgain(asset, buildContiguousEpisodeGroups(episodes).length, confirm))) return undefined
  const importedAt = nowIso()
  const run: OutlineRun = {
    work: {
      ...work,
      notes: `已重新无损解析 ${episodes.length} 集情节块，后台将重新生成每十集情节块。`,
      metadata: { ...work.metadata, ...outlineFacts(episodes), reparsedAt: importedAt },
    },
    episodes,
    importedAt,
    project,
  }
  await fileEpisodes(run, REPARSE_FAILED)
  return run
}

/** Makes all documents of an outline anew from its stored text. */
export async function reparseEpisodeOutlineAsset(
  asset: ReferenceAssetLibrary,
  messages: RunMessages,
  confirm: Confirm,
): Promise<void> {
  if (isAssetBusy('outline', asset.id)) return void messages.info(`《${asset.title}》集纲后台整理正在进行中。`)
  await whileAssetBusy('outline', asset.id, async () => {
    try {
      const run = await reparse(asset, messages, confirm)
      if (!run) return
      const count = run.episodes.length
      messages.success(`已重新识别《${run.work.title}》${count} 集，十集情节块正在后台重建。`)
      await completeEpisodeOutlineTenBlocks(run, `${count} 集原始情节块已重新无损保存`, messages)
    } catch (error) {
      messages.error(errorMessage(error, REPARSE_FAILED))
    }
  })
}

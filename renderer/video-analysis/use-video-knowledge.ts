// Held once for the interface: a run that was left goes on, and is not begun and paid for twice.
import { isAiCanceled } from '@renderer/ai/client'
import { textRoomOnLine } from '@renderer/ai/context/rooms'
import { runSeries, type Series } from '@renderer/ai/series'
import { platformApi } from '@renderer/platform/api'
import { resultOf } from '@renderer/platform/result'
import { replaceReferenceDocuments } from '@renderer/reference-library/deconstruction/library-writes'
import { createNodeTally, requestPlotNode } from '@renderer/reference-library/deconstruction/plot-node'
import { useAppStore } from '@renderer/store'
import { createKeptList } from '@renderer/store/kept-list'
import { persistResults } from '@renderer/store/persist-results'
import { toJsonText } from '@shared/channels/video-analysis'
import { formatEpisodeRange } from '@shared/knowledge/episode-documents'
import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import { PLOT_NODE_SOURCE_TEXT_CHAR_CAP } from '@shared/reference-library/plot-nodes'
import { listed } from '@shared/text/listed'
import { asText, errorMessage, nowIso } from '@shared/values'
import {
  buildEpisodeKnowledgeDocument,
  buildTenEpisodeKnowledgeDocument,
  buildVideoArchiveReferenceWork,
  hashPlotSource,
  isKnowledgeOfVideoArchive,
  plotSourceOfVideoGroup,
} from '@shared/video-analysis/knowledge'
import {
  organizeVideoAnalysisEpisodes,
  type VideoEpisodeGroup,
  type VideoEpisodeOrganization,
} from '@shared/video-analysis/organize'
import type { VideoAnalysisArchive } from '@shared/video-analysis/types'
import { defineStore } from 'pinia'
import { ref } from 'vue'
import type { PageMessages } from './requests'
import { useVideoArchives } from './use-video-archives'

const MOST_JOBS = 500

const labelOf = ({ startEpisode, endEpisode }: VideoEpisodeGroup) => formatEpisodeRange(startEpisode, endEpisode)

function generateTenEpisodeBlock(archive: VideoAnalysisArchive, group: VideoEpisodeGroup): Promise<string> {
  const { archiveId, name } = archive
  const label = labelOf(group)
  return requestPlotNode(
    buildVideoArchiveReferenceWork(archive, 0, 0),
    {
      label,
      granularity: 'ten',
      groupSize: 10,
      unitLabel: '集',
      chapterTitles: group.episodes.map(
        ({ episodeNumber, fileName }) => `${formatEpisodeRange(episodeNumber)} ${fileName}`,
      ),
      text: plotSourceOfVideoGroup(group, textRoomOnLine(PLOT_NODE_SOURCE_TEXT_CHAR_CAP)),
    },
    { projectId: '', projectTitle: name, projectKind: 'short-drama' },
    { failed: `${label} 的 AI 情节块生成失败`, empty: `${label} 的 AI 情节块没有返回内容` },
    `video-knowledge-${archiveId}-${group.index + 1}-${Date.now()}`,
  )
}

/** The plot blocks that the library has of the archive, by the hash of their source. */
function readFiledBlocks(archiveId: string): Map<unknown, string> {
  const filed = useAppStore().knowledgeDocuments.filter((each) => isKnowledgeOfVideoArchive(each, archiveId))
  return new Map(filed.map(({ content, metadata }) => [metadata.plotSourceHash, content]))
}

/** What the library has learned of the work since, such as its place in the cloud, stays with it. */
async function fileKnowledge(archiveId: string, work: ReferenceWork, documents: KnowledgeDocument[]): Promise<void> {
  const store = useAppStore()
  const stored = store.referenceWorks.find(({ id }) => id === work.id)
  store.upsertReferenceWork({ ...work, metadata: { ...stored?.metadata, ...work.metadata } })
  replaceReferenceDocuments((document) => isKnowledgeOfVideoArchive(document, archiveId), documents)
  await persistResults('整理到拆书知识库失败')
}

function noticesOf(found: VideoEpisodeOrganization): string {
  const {
    duplicateEpisodeNumbers,
    missingEpisodeNumbers,
    unrecognizedFileNames,
    untoldFileNames,
    otherSeasonFileNames,
  } = found
  const firstOf = (names: string[]) => names.slice(0, 3).join('、') + (names.length > 3 ? '等' : '')
  return [
    duplicateEpisodeNumbers.length > 0 && `重复集数已采用最新结果：${listed(duplicateEpisodeNumbers, '集', 12)}`,
    missingEpisodeNumbers.length > 0 && `当前缺少：${listed(missingEpisodeNumbers, '集', 12)}`,
    untoldFileNames.length > 0 && `模型没有看出剧情、未入库：${firstOf(untoldFileNames)}`,
    unrecognizedFileNames.length > 0 && `未识别集数、未入库：${firstOf(unrecognizedFileNames)}`,
    otherSeasonFileNames.length > 0 &&
      `另一季的集数会与这一季混在一起，未入库：${firstOf(otherSeasonFileNames)}。请为它单独建一个档案`,
  ]
    .filter(Boolean)
    .join('；')
}

/** Plot blocks of runs that have failed, by the hash of their source. The next run does not pay for them again. */
const paidBlocks = createKeptList('plotvane:unfiled-video-plot-blocks', ({ id, archiveId, block }) =>
  asText(id) && asText(block) ? { id: asText(id), archiveId: asText(archiveId), block: asText(block) } : undefined,
)

export const useVideoKnowledge = defineStore('video-knowledge', () => {
  const library = useVideoArchives()
  const isOrganizingKnowledge = ref(false)
  /** It may not be the open one any more. */
  const organizedArchiveId = ref('')
  const knowledgeProgressText = ref('')

  async function organize(archive: VideoAnalysisArchive) {
    const { archiveId } = archive
    knowledgeProgressText.value = '正在读取全部已完成结果…'
    const request = toJsonText({ archiveId, status: 'succeeded', limit: MOST_JOBS })
    const { jobs } = await resultOf(platformApi.listVideoAnalysisJobs(request), '读取已完成视频分析结果失败')
    const found = organizeVideoAnalysisEpisodes(jobs ?? [])
    const { episodes, groups } = found
    if (episodes.length === 0 && found.untoldFileNames.length > 0) {
      throw new Error('模型没有从这些视频里看出剧情，没有可以整理的结果。请换一个视频模型重新提交。')
    }
    if (episodes.length === 0) {
      throw new Error('没有找到文件名包含集数且已有分析结果的视频。请使用 01、EP02 或“第3集”这类文件名。')
    }

    const now = nowIso()
    const documents = episodes.map((episode) => buildEpisodeKnowledgeDocument(archive, episode, now))
    const filedBlocks = readFiledBlocks(archiveId)
    // The episodes are of use without it.
    const tally = createNodeTally(Number.POSITIVE_INFINITY)
    const task = {
      ...{ key: 'video-knowledge', kind: 'reference', projectId: 'reference-library' },
      ...{ label: '整理到拆书知识库', description: `《${archive.name}》` },
      tell: (notice?: string) => notice && (knowledgeProgressText.value = notice),
    }
    // Nothing is filed before the last block is there, so a failure leaves the library as it was.
    async function makeBlock(group: VideoEpisodeGroup, { order }: Series): Promise<void> {
      knowledgeProgressText.value = `AI 正在补充 ${labelOf(group)} 情节块（${group.index + 1}/${groups.length}）…`
      const source = hashPlotSource(group)
      const known = filedBlocks.get(source) || paidBlocks.list().find(({ id }) => id === source)?.block
      const block = known || (await order(() => generateTenEpisodeBlock(archive, group)))
      if (!known) paidBlocks.keep({ id: source, archiveId, block })
      documents.push(buildTenEpisodeKnowledgeDocument(archive, group, block, now))
    }
    await runSeries(task, async (series) => {
      const leaveOut = (error: unknown, group: VideoEpisodeGroup) => tally.leaveOut(labelOf(group), error)
      await series.each(groups, 1, (group) => makeBlock(group, series), leaveOut)
      series.signal.throwIfAborted()
    })
    knowledgeProgressText.value = '正在写入拆书知识库…'
    const blockCount = documents.length - episodes.length
    const work = buildVideoArchiveReferenceWork(archive, episodes.length, blockCount)
    await fileKnowledge(archiveId, work, documents)
    for (const group of groups) paidBlocks.forget(hashPlotSource(group))
    return { found, blockCount, missing: tally.describeMissing() }
  }

  /** Files the finished results of the open archive as a work of the reference library. */
  async function organizeResultsToKnowledge(messages: PageMessages): Promise<void> {
    const archive = library.selectedArchive
    if (!archive || archive.isSystem || isOrganizingKnowledge.value) return
    isOrganizingKnowledge.value = true
    organizedArchiveId.value = archive.archiveId
    try {
      const { found, blockCount, missing } = await organize(archive)
      messages.success(
        `已将 ${found.episodes.length} 集按集数写入《${archive.name}》拆书库，并生成 ${blockCount} 个 AI 情节块。`,
      )
      const notices = noticesOf(found)
      if (notices) messages.warning(notices)
      if (missing) messages.warning(missing)
    } catch (error) {
      const stopReason = isAiCanceled(error) && (error.reason || '整理已停止。')
      const reason = stopReason || errorMessage(error, '整理到拆书知识库失败')
      const isPaid = paidBlocks.list().some(({ archiveId }) => archiveId === archive.archiveId)
      messages.error(isPaid ? `${reason.replace(/。$/, '')}。已生成的情节块都留着，再整理一次只补其余的。` : reason)
    } finally {
      isOrganizingKnowledge.value = false
      knowledgeProgressText.value = ''
    }
  }

  return { isOrganizingKnowledge, organizedArchiveId, knowledgeProgressText, organizeResultsToKnowledge }
})

import { isAiCanceled } from '@renderer/ai/client'
import { textRoomOnLine } from '@renderer/ai/context/rooms'
import { runSeries, type Series } from '@renderer/ai/series'
import { useAppStore } from '@renderer/store'
import { persistResults } from '@renderer/store/persist-results'
import type { ProjectContext } from '@shared/ai/tasks/common'
import { formatEpisodeRange } from '@shared/knowledge/episode-documents'
import {
  buildImportedTenEpisodeDocument,
  type ImportedOutline,
  isOutlineDocument,
  outlineBlockId,
} from '@shared/knowledge/outline-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { buildContiguousEpisodeGroups, type EpisodeGroup } from '@shared/reference-library/episode-groups'
import type { ImportedEpisodeOutline } from '@shared/reference-library/episode-outline'
import { capPlotSource, PLOT_GROUP_SIZES, PLOT_NODE_SOURCE_TEXT_CHAR_CAP } from '@shared/reference-library/plot-nodes'
import { errorMessage, nowIso } from '@shared/values'
import { projectIdIfKept, replaceReferenceDocuments } from '../deconstruction/library-writes'
import type { RunMessages } from '../deconstruction/messages'
import { createNodeTally, requestPlotNode } from '../deconstruction/plot-node'
import {
  finishReferenceOperationProgress,
  seriesOfOperation,
  startReferenceOperationProgress,
  updateReferenceOperationProgress,
} from '../operations'

const BLOCKS_FAILED = '十集情节块生成失败'
const STOPPED = '十集情节块已停止生成。生成好的都在，点“继续生成十集情节块”会接着做。'
const cutNote = (cap: number) =>
  `本情节块超过 ${cap} 字，单集原文已完整入库；本次十集摘要只依据以上内容，缺失处写“集纲未明确”。`

export interface OutlineRun extends ImportedOutline {
  /** The one that was open at the start: the blocks belong where the episodes are. */
  project: ProjectContext
}

type Group = EpisodeGroup<ImportedEpisodeOutline>

const labelOf = ({ startEpisode, endEpisode }: Group) => formatEpisodeRange(startEpisode, endEpisode)

async function makeBlock(run: OutlineRun, group: Group): Promise<KnowledgeDocument> {
  const { work, project } = run
  const label = labelOf(group)
  const cap = textRoomOnLine(PLOT_NODE_SOURCE_TEXT_CHAR_CAP)
  const node = {
    label,
    granularity: 'ten',
    groupSize: PLOT_GROUP_SIZES.ten,
    unitLabel: '集',
    chapterTitles: group.episodes.map(({ title }) => title),
    text: capPlotSource(group.episodes.map(({ content }) => content).join('\n\n'), cutNote(cap), cap),
  } as const
  const failures = { failed: `${label} 的十集情节块生成失败`, empty: `${label} 的十集情节块没有返回内容` }
  const content = await requestPlotNode(work, node, project, failures)
  return buildImportedTenEpisodeDocument(run, group, content, projectIdIfKept(project.projectId ?? ''))
}

/** The blocks that a run of the same import has filed already. */
function blocksOfCutRun({ work, importedAt }: OutlineRun): Map<string, KnowledgeDocument> {
  const documents = useAppStore().knowledgeDocuments.filter(
    (document) => isOutlineDocument(document, work.id, 'ten') && document.createdAt === importedAt,
  )
  return new Map(documents.map((document) => [document.id, document]))
}

async function fileBlocks({ work, episodes }: OutlineRun, blocks: readonly KnowledgeDocument[]): Promise<void> {
  const store = useAppStore()
  const current = store.referenceWorks.find(({ id }) => id === work.id) ?? work
  replaceReferenceDocuments((document) => isOutlineDocument(document, work.id, 'ten'), blocks)
  store.upsertReferenceWork({
    ...current,
    notes: `已无损导入 ${episodes.length} 集情节块，并生成 ${blocks.length} 个十集情节块。`,
    metadata: {
      ...current.metadata,
      tenEpisodeBlockCount: blocks.length,
      tenEpisodeBlocksGeneratedAt: nowIso(),
    },
  })
  await persistResults(BLOCKS_FAILED)
}

/**
 * Has every ten episodes condensed, and files each block as soon as it is there: a run that was cut off goes on from
 * them. Until it has its successor, a block of an earlier import stays. `saved` tells what is there already.
 */
export async function completeEpisodeOutlineTenBlocks(
  run: OutlineRun,
  saved: string,
  messages: RunMessages,
): Promise<void> {
  const { work, episodes } = run
  const { title } = work
  const groups = buildContiguousEpisodeGroups(episodes)
  const total = groups.length
  const operation = startReferenceOperationProgress({
    kind: 'plot',
    referenceWorkId: work.id,
    title: `《${title}》集纲后台整理`,
    phase: '逐集情节已入库',
    phaseKey: 'saving',
    detail: `${saved}，后台开始生成 ${total} 个十集情节块。`,
    percent: 28,
    steps: ['saving', 'plot-analysis', 'done'],
    chunkTotal: total,
    chunkUnitLabel: '十集块',
    isStopping: false,
  })
  const kept = blocksOfCutRun(run)
  const blocks: KnowledgeDocument[] = []
  const tally = createNodeTally()

  async function makeBlocks({ signal, order, each }: Series): Promise<void> {
    async function makeNext(group: Group): Promise<void> {
      const { index } = group
      const label = labelOf(group)
      updateReferenceOperationProgress(operation, {
        phase: '提取十集情节块',
        phaseKey: 'plot-analysis',
        detail: `AI 正在提取 ${label} 的阶段目标、冲突链和关键转折。`,
        percent: 30 + Math.round((index / total) * 60),
        current: index,
        total,
        chunkIndex: index + 1,
        chunkLabel: label,
      })
      const known = kept.get(outlineBlockId(work.id, group))
      const block = known ?? (await order(() => makeBlock(run, group)))
      if (!known) {
        tally.noteGiven()
        useAppStore().mergeKnowledgeDocuments([block])
      }
      blocks.push(block)
    }
    await each(groups, 1, makeNext, (error, group) => tally.leaveOut(labelOf(group), error))
    signal.throwIfAborted()
  }

  try {
    await runSeries(seriesOfOperation(operation), makeBlocks)
    const missing = tally.describeMissing()
    if (missing) throw new Error(missing)
    updateReferenceOperationProgress(operation, {
      phase: '写入知识库',
      phaseKey: 'done',
      detail: `正在写入 ${total} 个十集情节块。`,
      percent: 94,
      current: total,
    })
    await fileBlocks(run, blocks)
    const result = `《${title}》已完成：${episodes.length} 个逐集情节，${total} 个十集情节块。`
    finishReferenceOperationProgress(operation, 'success', result)
    messages.success(`《${title}》的十集情节块已在后台生成完成。`)
  } catch (error) {
    const reason = isAiCanceled(error) ? error.reason || STOPPED : errorMessage(error, BLOCKS_FAILED)
    finishReferenceOperationProgress(operation, 'error', reason)
    if (reason === STOPPED) messages.info(reason)
    else messages.error(`《${title}》逐集情节已保留，但后台十集块生成失败：${reason}`)
  }
}

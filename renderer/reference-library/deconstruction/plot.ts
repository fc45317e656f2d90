import { isAiCanceled } from '@renderer/ai/client'
import { textRoomOnLine } from '@renderer/ai/context/rooms'
import { runSeries, type Series } from '@renderer/ai/series'
import type { Confirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import type { ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import {
  buildPlotIndexDocument,
  buildPlotNodeDocument,
  findPlotNodeDocument,
  type PlotWork,
} from '@shared/knowledge/plot-documents'
import {
  formatPlotGranularityTitle,
  PLOT_NODE_LENGTHS,
  PLOT_NODE_SOURCE_TEXT_CHAR_CAP,
} from '@shared/reference-library/plot-nodes'
import {
  buildPlotChapterGroups,
  type PlotChapterGroup,
  resolvePlotWorkKind,
  splitReferenceTextForPlotGroups,
  textOfGroup,
} from '@shared/reference-library/plot-text'
import { errorMessage, nowIso, trimmedText } from '@shared/values'
import { isAssetBusy, whileAssetBusy } from '../asset-marks'
import {
  finishReferenceOperationProgress,
  seriesOfOperation,
  startReferenceOperationProgress,
  updateReferenceOperationProgress,
} from '../operations'
import { buildAiProjectContext } from '../project-context'
import { mergeReferenceDocuments, projectIdIfKept, updateReferenceWorkMetadata } from './library-writes'
import { mayOrder } from './may-order'
import type { RunMessages } from './messages'
import { readOriginalText } from './original-text'
import { createNodeTally, requestPlotNode } from './plot-node'

const PLOT_FAILED = 'AI 拆情节失败'
const STOPPED = '拆情节已停止。拆好的情节都在，再点“拆情节”会接着做。'
const ORIGINAL = {
  isUsable: (text: string) => text.trim() !== '',
  missing: '未找到该参考作品的原文存档，请重新导入参考作品后再拆情节。',
}

const batchLabelOf = ({ granularity, unitLabel }: PlotChapterGroup) =>
  formatPlotGranularityTitle(granularity, unitLabel)

/**
 * What is paid for already. Where nothing is missing, only what was filed since the last run that came to its end: the next
 * one goes on from there.
 */
function nodesToKeep(asset: ReferenceAssetLibrary, groups: readonly PlotChapterGroup[]) {
  const { referenceWorks, knowledgeDocuments } = useAppStore()
  const work = referenceWorks.find(({ id }) => id === asset.id)
  const endedAt = trimmedText(work?.metadata.plotDeconstructedAt)
  const isWhole = groups.every((group) => findPlotNodeDocument(knowledgeDocuments, asset, group))
  const filed = knowledgeDocuments.filter(({ createdAt }) => !isWhole || (work && createdAt > endedAt))
  const nodes = new Map<PlotChapterGroup, string>()
  for (const group of groups) {
    const node = findPlotNodeDocument(filed, asset, group)
    if (node) nodes.set(group, node.content)
  }
  return { nodes, goesOn: nodes.size > 0 && (isWhole || !endedAt) }
}

/** What the nodes leave out, as the author has to know it; empty when they cover the whole text. */
function noticeOfCuts(groups: readonly PlotChapterGroup[], hasBoundaries: boolean, cap: number): string {
  // Of several chapters, the last are told by their own nodes.
  const isCut = ({ text, startChapter, endChapter }: PlotChapterGroup) =>
    startChapter === endChapter && text.length > cap
  const cut = groups.filter(isCut)
  if (cut.length === 0) return ''
  const part = `前 ${cap.toLocaleString('zh-CN')} 字`
  if (!hasBoundaries) return `没有识别到“第1章”这样的标题，只拆了全文的${part}。请在原文里加上标题后重新导入。`
  return `${cut.length} 个情节块的原文过长，只依据各自的${part}生成。`
}

/** Without headings the book is one long chapter, of which most would not be read. */
function mayReadBeginning({ title }: ReferenceAssetLibrary, cap: number, confirm: Confirm): Promise<boolean> {
  return confirm({
    title: '没有识别到章节',
    content: `《${title}》里没有“第1章”这样的标题，只能把全文的前 ${cap.toLocaleString('zh-CN')} 字拆成一个情节。在原文里加上标题后重新导入，就能逐章拆解。`,
    positiveText: '只拆开头',
  })
}

/** A long novel costs hundreds of requests. */
function mayBegin({ title }: ReferenceAssetLibrary, counts: string, total: number, confirm: Confirm): Promise<boolean> {
  return mayOrder(confirm, total, {
    title: '拆情节',
    content: `《${title}》会拆成${counts}共计费 ${total} 次 AI 调用。中途可以停止，拆好的情节都保留，下次接着做。`,
    positiveText: '开始拆解',
  })
}

/** One click must not pay for a whole book again. */
function mayRepeat({ title }: ReferenceAssetLibrary, total: number, confirm: Confirm): Promise<boolean> {
  return confirm({
    title: '重新拆情节',
    content: `《${title}》的情节已经拆完。重新拆解会再次计费（${total} 次 AI 调用），并替换现有的情节文档。`,
    positiveText: '重新拆解',
  })
}

/** Files each node as soon as it is there, and the two indexes after the last one. */
async function deconstruct(
  asset: ReferenceAssetLibrary,
  text: string,
  messages: RunMessages,
  confirm: Confirm,
): Promise<void> {
  const plot = splitReferenceTextForPlotGroups(text, asset)
  const cap = textRoomOnLine(PLOT_NODE_SOURCE_TEXT_CHAR_CAP)
  const singles = buildPlotChapterGroups(plot, 'single', cap)
  const tens = buildPlotChapterGroups(plot, 'ten', cap)
  const groups = [...singles, ...tens]
  if (groups.length === 0) return void messages.error('没有识别到可拆解的正文内容。')

  // All nodes of a book belong together, whatever is opened while they are made.
  const project = buildAiProjectContext(useAppStore())
  const workKind = resolvePlotWorkKind(asset, text)
  const work = (): PlotWork => ({ asset, workKind, projectId: projectIdIfKept(project.projectId ?? '') })

  const { unitLabel } = plot
  const counts = `${singles.length} 个逐${unitLabel}情节、${tens.length} 个十${unitLabel}情节`
  const total = groups.length
  const { nodes, goesOn } = nodesToKeep(asset, groups)
  const { knowledgeDocuments } = useAppStore()
  const isRepetition =
    nodes.size === 0 && groups.some((group) => findPlotNodeDocument(knowledgeDocuments, asset, group))
  const notice = noticeOfCuts(groups, plot.hasBoundaries, cap)
  const isBeginning = !plot.hasBoundaries && notice !== ''
  if (isRepetition && !(await mayRepeat(asset, total, confirm))) return
  const isFirst = !isRepetition && nodes.size === 0
  if (isFirst && isBeginning && !(await mayReadBeginning(asset, cap, confirm))) return
  const kept = nodes.size > 0 ? `其中 ${nodes.size} 个沿用上次已生成的，` : ''
  if (!isRepetition && !goesOn && !(await mayBegin(asset, `${counts}，${kept}`, total - nodes.size, confirm))) return
  const operation = startReferenceOperationProgress({
    kind: 'plot',
    referenceWorkId: asset.id,
    title: `拆情节《${asset.title}》`,
    phase: '准备节点',
    phaseKey: 'chunking',
    detail: `已切成 ${counts}，${kept}准备逐个生成情节块。`,
    chunkTotal: total,
    chunkUnitLabel: '情节块',
    isStopping: false,
  })

  /** Of a range that was left out, an earlier run may have had better luck. */
  const contentOf = (group: PlotChapterGroup) =>
    nodes.get(group) ?? findPlotNodeDocument(useAppStore().knowledgeDocuments, asset, group)?.content

  const tally = createNodeTally()

  async function makeNodes({ signal, order, each }: Series): Promise<void> {
    async function makeNode([index, group]: [number, PlotChapterGroup]): Promise<void> {
      if (nodes.has(group)) return
      const position = index + 1
      const batchLabel = batchLabelOf(group)
      updateReferenceOperationProgress(operation, {
        phase: 'AI 拆情节',
        phaseKey: 'plot-analysis',
        detail: `正在拆 ${batchLabel} ${group.label}：${PLOT_NODE_LENGTHS[group.granularity]} 字。`,
        percent: Math.min(88, 10 + Math.round((76 * position) / total)),
        current: position,
        total,
        chunkIndex: position,
        chunkLabel: `${batchLabel} ${group.label}`,
      })
      const failures = { failed: PLOT_FAILED, empty: `AI 未返回 ${group.label} 的情节节点` }
      const source = group.granularity === 'ten' ? textOfGroup(group, singles, contentOf, cap) : group.text
      const content = await order(() => requestPlotNode(asset, { ...group, text: source }, project, failures))
      tally.noteGiven()
      mergeReferenceDocuments([buildPlotNodeDocument(work(), group, content)])
      nodes.set(group, content)
    }
    await each([...groups.entries()], 1, makeNode, (error, [, { label }]) => tally.leaveOut(label, error))
    signal.throwIfAborted()
  }

  try {
    await runSeries(seriesOfOperation(operation), makeNodes)

    function indexOf(members: PlotChapterGroup[]) {
      const told = members.flatMap((group) => {
        const content = contentOf(group)
        return content === undefined ? [] : [{ label: group.label, content }]
      })
      return members.slice(0, told.length && 1).map((first) => buildPlotIndexDocument(work(), first, told))
    }
    mergeReferenceDocuments([singles, tens].flatMap(indexOf))
    updateReferenceOperationProgress(operation, {
      phase: '写入知识库',
      phaseKey: 'saving',
      detail: `正在归档 ${counts}和 2 篇索引。`,
      percent: 94,
    })
    // Without its end, the next run asks only for what is missing.
    const missing = tally.describeMissing()
    if (missing) {
      if (nodes.size > 0) updateReferenceWorkMetadata(asset.id, { importedOnly: false })
      throw new Error(missing)
    }
    updateReferenceWorkMetadata(asset.id, { importedOnly: false, plotDeconstructedAt: nowIso() })
    const done = `已完成拆情节，生成/更新 ${total + 2} 个情节文档。`
    finishReferenceOperationProgress(operation, 'success', done + notice)
    messages.success(`已完成《${asset.title}》拆情节，生成/更新 ${counts}。`)
    if (notice) messages.info(notice)
  } catch (error) {
    const reasons = new Set([errorMessage(error, PLOT_FAILED), tally.describeMissing()].filter(Boolean))
    const reason = isAiCanceled(error) ? error.reason || STOPPED : [...reasons].join('\n')
    finishReferenceOperationProgress(operation, 'error', reason)
    messages[reason === STOPPED ? 'info' : 'error'](reason)
  }
}

/** 拆情节: a summary of every chapter or episode, and one of every ten. `messages` outlives the page. */
export async function handlePlotDeconstruct(
  asset: ReferenceAssetLibrary,
  messages: RunMessages,
  confirm: Confirm,
): Promise<void> {
  if (isAssetBusy('plot', asset.id)) return void messages.info(`《${asset.title}》拆情节正在进行中。`)
  await whileAssetBusy('plot', asset.id, async () => {
    try {
      await deconstruct(asset, await readOriginalText(asset, messages, ORIGINAL), messages, confirm)
    } catch (error) {
      messages.error(errorMessage(error, PLOT_FAILED))
    }
  })
}

import { requestAi } from '@renderer/ai/client'
import { fateOf, tellsOfLine } from '@shared/ai/fate'
import { refusedBy } from '@shared/ai/refusal'
import type { ProjectContext } from '@shared/ai/tasks/common'
import type { ReferenceWork } from '@shared/knowledge/types'
import type { PlotChapterGroup } from '@shared/reference-library/plot-text'

/** A line or a model that has failed so many ranges, and given none, will give no other. */
const MOST_FAILURES = 5
const NAMED_RANGES = 12
const REFUSED = '模型拒绝了'
const BROKEN_OFF = '线路中断或超时，没有做完'

/**
 * For a series of them. A range that the model refuses, or that was under way as the line broke off and may be paid for, is
 * left out and holds up no other.
 */
export function createNodeTally(most = MOST_FAILURES) {
  const missing = new Map<string, string[]>()
  let isGiven = false
  return {
    noteGiven: () => void (isGiven = true),
    /** Fails where the next range would fare no better. */
    leaveOut(label: string, error: unknown): void {
      const reason = fateOf(error) === 'refused' ? REFUSED : tellsOfLine(error) && BROKEN_OFF
      if (!reason) throw error
      const labels = [...(missing.get(reason) ?? []), label]
      missing.set(reason, labels)
      if (!isGiven && labels.length >= most) throw error
    },
    /** Empty when nothing was left out. */
    describeMissing(): string {
      const told = [...missing].map(([reason, labels]) => {
        const rest = labels.length > NAMED_RANGES ? '等' : ''
        return `${reason} ${labels.length} 个情节块：${labels.slice(0, NAMED_RANGES).join('、')}${rest}。`
      })
      const again = missing.has(REFUSED) ? '换一个模型再做一次' : '再做一次'
      return told.length > 0 ? `${told.join('')}${again}，只会补这些。` : ''
    },
  }
}

/** What the author reads when there is no node, where the host does not say why. */
interface PlotNodeFailures {
  failed: string
  empty: string
}

/** Has one range of a work condensed. Fails with a sentence. */
export async function requestPlotNode(
  { id, title, fileName }: Pick<ReferenceWork, 'id' | 'title' | 'fileName'>,
  node: Pick<PlotChapterGroup, 'label' | 'granularity' | 'groupSize' | 'unitLabel' | 'chapterTitles' | 'text'>,
  project: ProjectContext,
  { failed, empty }: PlotNodeFailures,
  clientTaskId?: string,
): Promise<string> {
  const { result } = await requestAi(
    {
      task: 'reference-plot-deconstruct',
      context: {
        ...project,
        referenceWorkId: id,
        sourceTitle: title,
        sourceFileName: fileName,
        nodeLabel: node.label,
        plotGranularity: node.granularity,
        plotGroupSize: node.groupSize,
        unitLabel: node.unitLabel,
        chapterTitles: node.chapterTitles,
        sourceText: node.text,
      },
      failureText: failed,
    },
    { clientTaskId },
  )
  if (result.refusal) throw refusedBy(result.refusal)
  const nodeText = result.nodeText.trim()
  if (!nodeText) throw new Error(empty)
  return nodeText
}

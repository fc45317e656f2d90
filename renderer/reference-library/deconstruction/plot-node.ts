import { requestAi } from '@renderer/ai/client'
import { fateOf } from '@shared/ai/fate'
import { createLinePause, ITEM_PATIENCE_MS } from '@shared/ai/line-pause'
import type { ProjectContext } from '@shared/ai/tasks/common'
import type { ReferenceWork } from '@shared/knowledge/types'
import type { PlotChapterGroup } from '@shared/reference-library/plot-text'

/** A model that has refused so many ranges, and taken none, will take no other. */
const MOST_REFUSALS = 5
const NAMED_RANGES = 12

interface NodeRun {
  isStopped?(): boolean
  /** Hears why the run waits, and nothing once it goes on. */
  tell?(notice?: string): void
  most?: number
}

/**
 * For a run of many requests, which waits while the line is down: a range that the model refuses is left out, and holds up
 * no other.
 */
export function createRefusals({ isStopped = () => false, tell = () => {}, most = MOST_REFUSALS }: NodeRun = {}) {
  const line = createLinePause(tell)
  const refused: string[] = []
  let isTaken = false
  return {
    /** Nothing for a range that was refused. */
    async allow<Node>(label: string, request: () => Promise<Node>): Promise<Node | undefined> {
      try {
        const node = await line.repeat(request, { isStopped, patienceMs: ITEM_PATIENCE_MS })
        isTaken = true
        return node
      } catch (error) {
        if (fateOf(error) !== 'refused') throw error
        refused.push(label)
        if (!isTaken && refused.length >= most) throw error
        return undefined
      }
    },
    /** Empty when there was none. */
    describe(): string {
      const named = refused.slice(0, NAMED_RANGES).join('、')
      const rest = refused.length > NAMED_RANGES ? '等' : ''
      return named && `模型拒绝了 ${refused.length} 个情节块：${named}${rest}。换一个模型再做一次，只会补这些。`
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
  const nodeText = result.nodeText.trim()
  if (!nodeText) throw new Error(empty)
  return nodeText
}

import { requestAi } from '@renderer/ai/client'
import type { ProjectContext } from '@shared/ai/tasks/common'
import type { ReferenceWork } from '@shared/knowledge/types'
import type { PlotChapterGroup } from '@shared/reference-library/plot-text'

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

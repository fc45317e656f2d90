import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import type { Renamed } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { storyboardIssueVideos } from '@shared/storyboard/check-shots'
import { isCheckedAgainst } from '@shared/storyboard/check-text'
import { isOfScript } from '@shared/storyboard/present-names'
import { reportOnScript } from '@shared/storyboard/script-changes'

/** Each segment says whether the script tells something else by now than the storyboard was made from. */
export function withScriptChanges(
  context: CanvasStoryboardContext,
  document: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
): CanvasStoryboardContext {
  if (isOfScript(document, script, renamed)) return context
  const report = reportOnScript(document, script, renamed)
  const issues = report && isCheckedAgainst(report, script) ? report.issues : []
  const found = issues.filter(({ category }) => category === 'source')
  const changed = storyboardIssueVideos(found.flatMap(({ shotIds }) => shotIds))
  // Where nobody knows which have changed, any may have.
  const isHere = (video: number) => found.length === 0 || changed.includes(video)
  const segments = context.segments?.map((segment) => ({
    ...segment,
    scriptChange: isHere(segment.video) ? ('here' as const) : ('elsewhere' as const),
  }))
  return { ...context, segments }
}

import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import type { Renamed } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { storyboardIssueVideos } from '@shared/storyboard/check-shots'
import { isCheckedAgainst } from '@shared/storyboard/check-text'
import { findRenewal, isOfToday, isRemoval, reportOnScript } from '@shared/storyboard/script-changes'

/** Each segment says whether the script tells something else by now than the storyboard was made from. */
export function withScriptChanges(
  context: CanvasStoryboardContext,
  document: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
): CanvasStoryboardContext {
  if (isOfToday(document, script, renamed)) return context
  const report = reportOnScript(document, script, renamed)
  const issues = report && isCheckedAgainst(report, script) ? report.issues : []
  const found = issues.filter(({ category }) => category === 'source')
  const videosIn = (some: typeof found) => storyboardIssueVideos(some.flatMap(({ shotIds }) => shotIds))
  const [changed, gone] = [videosIn(found), videosIn(found.filter(isRemoval))]
  // Where nobody knows which have changed, any may have.
  const isUnknown = found.length === 0 && findRenewal(document, script, renamed) === 'all'
  const segments = context.segments?.map((segment) => {
    const isHere = isUnknown || changed.includes(segment.video)
    const scriptChange = gone.includes(segment.video) ? 'gone' : isHere ? 'here' : 'elsewhere'
    return { ...segment, scriptChange } as const
  })
  return { ...context, segments }
}

import type { CanvasStoryboardContext } from '@shared/canvas/page-hooks'
import { isOfText, markIn } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { standingSegments } from '@shared/storyboard/standing-segments'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'

/** Each segment says whether the script tells something else by now than the storyboard was made from. */
export function withScriptChanges(
  context: CanvasStoryboardContext,
  document: ChapterParallelDocument,
  script: string,
): CanvasStoryboardContext {
  if (isOfText(markIn(document), script)) return context
  const storyboard = getScriptSplitTextFromEditorContent(document.content)
  const standing = standingSegments(storyboard, document.sourceText ?? '', script)
  const segments = context.segments?.map((segment) => {
    const scriptChange = standing.includes(segment.video) ? ('elsewhere' as const) : ('here' as const)
    return { ...segment, scriptChange }
  })
  return { ...context, segments }
}

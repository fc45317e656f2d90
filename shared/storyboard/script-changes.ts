// A script was changed in part. Its storyboard is mended segment by segment, which costs a fraction of a new one.
import { isOfText, markIn, type Renamed } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { storyboardIssueVideos } from './check-shots'
import { isCheckedAgainst } from './check-text'
import { withPresentNames } from './present-names'
import { splitStoryboardVideoBlocks, twoDigits } from './segments'
import { bounded } from './soft-check-report'
import { scriptChangesFor } from './standing-segments'
import { createFinalStaticReport } from './static-report'
import type { StoryboardSoftCheckIssue, StoryboardSoftCheckReport } from './types'

const CHANGE = 'script-change'

/** A finding on a segment, or on a scene, that the script has changed since the storyboard was made. */
export const isScriptChange = ({ id }: Pick<StoryboardSoftCheckIssue, 'id'>): boolean => id.startsWith(CHANGE)

const changeOf = (place: string, more: Partial<StoryboardSoftCheckIssue>): StoryboardSoftCheckIssue => ({
  id: `${CHANGE}-${place}`,
  origin: 'static',
  category: 'source',
  shotIds: [],
  outputQuote: '',
  message: '',
  suggestion: '',
  confidence: 'high',
  ...more,
})

/** None where all is new: then the whole storyboard is. */
function findScriptChanges(storyboard: string, before: string, script: string): StoryboardSoftCheckIssue[] {
  const { segments, newScenes } = scriptChangesFor(storyboard, before, script)
  if (!segments.some(({ isStanding }) => isStanding)) return []
  const changed = segments.filter(({ isStanding }) => !isStanding)
  return [
    ...changed.map(({ video, lines }) =>
      changeOf(twoDigits(video), {
        shotIds: [twoDigits(video)],
        sourceQuote: bounded(lines.join('\n')),
        message: '正文里这一段的内容改过，分镜仍按原来的。',
        suggestion: '按现在的正文重修这一段，其余不动。',
      }),
    ),
    ...newScenes.map((head, at) =>
      changeOf(`new-${at + 1}`, {
        sourceQuote: bounded(head),
        message: '正文里新加了这一场，分镜里还没有。',
        suggestion: '用“拆分剧本”重拆，正文没有改过的几段会保持原样；也可以在分镜里自己补上。',
      }),
    ),
  ]
}

/** What is known of a storyboard on the script as it is: its report, or else what has changed since it was made. */
export function reportOnScript(
  held: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
): StoryboardSoftCheckReport | undefined {
  const document = withPresentNames(held, script, renamed)
  const { storyboardSoftCheck: report, storyboardOptions: options, sourceText, modelKey } = document
  // What it once had to follow is no longer asked of it.
  if (isOfText(markIn(document), script))
    return report && { ...report, issues: report.issues.filter((issue) => !isScriptChange(issue)) }
  if ((report && isCheckedAgainst(report, script)) || !options || !sourceText) return report
  const output = getScriptSplitTextFromEditorContent(document.content)
  const changes = findScriptChanges(output, sourceText, script)
  if (changes.length === 0) return report
  const { originalOutput, initialIssues, repairedHash, repair } = report ?? {}
  const present = createFinalStaticReport({ source: script, output, options, modelKey, originalOutput })
  return {
    ...present,
    issues: [...changes, ...present.issues],
    ...(repair?.applied && { repair, repairedHash, initialIssues }),
  }
}

const scriptChangesIn = (document: ChapterParallelDocument, script: string, renamed: Renamed) =>
  reportOnScript(document, script, renamed)?.issues.filter(isScriptChange) ?? []

/** So few segments cost less anew than a whole split, however short the storyboard is. */
const FEW_SEGMENTS = 2

/**
 * The segments that the script has left behind. None where a whole scene is new, or most segments are old: that takes a new
 * split, which keeps the others.
 */
export function findChangedVideos(document: ChapterParallelDocument, script: string, renamed: Renamed): number[] {
  const changes = scriptChangesIn(document, script, renamed)
  if (changes.some(({ shotIds }) => shotIds.length === 0)) return []
  const videos = storyboardIssueVideos(changes.flatMap(({ shotIds }) => shotIds))
  const { length } = splitStoryboardVideoBlocks(getScriptSplitTextFromEditorContent(document.content))
  return videos.length <= Math.max(FEW_SEGMENTS, length / 2) ? videos : []
}

/**
 * The text that the storyboard is of with this report: the script once it has been found right on that, or mended wherever
 * that had changed. With only some segments `renewed` it is between the two. Nothing where all is as before.
 */
export function findSourceWith(
  report: StoryboardSoftCheckReport,
  document: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
  renewed?: number,
): string | undefined {
  const isMending = scriptChangesIn(document, script, renamed).length > 0
  const isRight = !report.issues.some(({ category }) => category === 'source')
  if (isRight) return isMending || report.status === 'completed' ? script : undefined
  const { content, sourceText } = withPresentNames(document, script, renamed)
  if (!isMending || !sourceText || renewed === undefined) return undefined
  return scriptChangesFor(getScriptSplitTextFromEditorContent(content), sourceText, script).sourceWith(renewed)
}

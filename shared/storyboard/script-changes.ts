// A script was changed in part. Its storyboard is mended segment by segment, which costs a fraction of a new one.
import { isOfText, markIn } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { isCheckedAgainst } from './check-text'
import { twoDigits } from './segments'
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
        suggestion: '用“拆分剧本”全部重拆，或在分镜里自己补上。',
      }),
    ),
  ]
}

/** Whether the storyboard has been found right on the script, or mended wherever that had changed. */
export function isRightOnScript(report: StoryboardSoftCheckReport, before?: StoryboardSoftCheckReport): boolean {
  const isJudged = report.status === 'completed' || before?.issues.some(isScriptChange) === true
  return isJudged && !report.issues.some(({ category }) => category === 'source')
}

/** What is known of a storyboard on the script as it is: its report, or else what has changed since it was made. */
export function reportOnScript(
  document: ChapterParallelDocument,
  script: string,
): StoryboardSoftCheckReport | undefined {
  const { storyboardSoftCheck: report, storyboardOptions: options, sourceText, modelKey } = document
  const isKnown = isOfText(markIn(document), script) || (report && isCheckedAgainst(report, script))
  if (isKnown || !options || !sourceText) return report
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

// A script was changed in part. Its storyboard is mended segment by segment, which costs a fraction of a new one.
import { isOfText, markIn, type Renamed } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { storyboardIssueVideos } from './check-shots'
import { isCheckedAgainst, matchesStoryboardCheckHash } from './check-text'
import { analyzeShortDramaDialogueText } from './dialogue'
import { getStoryboardSegmentDialogueCapacity } from './pacing'
import { isOfScript, withPresentNames } from './present-names'
import { estimateStoryboardSegmentCount } from './screenplay-plan'
import { splitStoryboardVideoBlocks, twoDigits } from './segments'
import { bounded } from './soft-check-report'
import { scriptChangesFor, standInScenes } from './standing-segments'
import { createFinalStaticReport } from './static-report'
import { linesOf } from './told-lines'
import type { StoryboardSoftCheckIssue, StoryboardSoftCheckReport } from './types'

const CHANGE = 'script-change'
const REMOVAL = `${CHANGE}-gone`

/** A finding on a segment, or on a scene, that the script has changed since the storyboard was made. */
export const isScriptChange = ({ id }: Pick<StoryboardSoftCheckIssue, 'id'>): boolean => id.startsWith(CHANGE)

/** … of which no line is left. There is nothing to film. */
export const isRemoval = ({ id }: Pick<StoryboardSoftCheckIssue, 'id'>): boolean => id.startsWith(REMOVAL)

/** … that no segment made anew can hold: a new scene, or by estimate a page that was written into one. */
export const takesSplit = ({ shotIds, confidence }: StoryboardSoftCheckIssue): boolean =>
  shotIds.length === 0 || confidence === 'estimate'

export const removedVideos = (report?: Pick<StoryboardSoftCheckReport, 'issues'>): number[] =>
  storyboardIssueVideos(report?.issues.filter(isRemoval).flatMap(({ shotIds }) => shotIds) ?? [])

const changeOf = (id: string, more: Partial<StoryboardSoftCheckIssue>): StoryboardSoftCheckIssue => ({
  id,
  origin: 'static',
  category: 'source',
  shotIds: [],
  outputQuote: '',
  message: '',
  suggestion: '',
  confidence: 'high',
  ...more,
})

const textOf = ({ content }: ChapterParallelDocument) => getScriptSplitTextFromEditorContent(content)

const spokenIn = (lines: readonly string[]) => analyzeShortDramaDialogueText(lines.join('\n')).totalCharacters

/** Nothing where nobody knows which segments stand, or none does: then the whole storyboard is old. */
function findScriptChanges(document: ChapterParallelDocument, script: string): StoryboardSoftCheckIssue[] | undefined {
  const { storyboardSoftCheck: report, storyboardOptions, sourceText } = document
  if (isOfText(markIn(document), script)) return []
  // Repairs have noted which are left. The author may have corrected these himself since.
  const isNoted = (check: StoryboardSoftCheckReport) =>
    isCheckedAgainst(check, script) && (!sourceText || matchesStoryboardCheckHash(check.outputHash, textOf(document)))
  const noted = report && isNoted(report) ? report.issues.filter(isScriptChange) : []
  if (noted.length > 0) return noted
  if (!storyboardOptions || !sourceText) return undefined
  const { segments, newScenes } = scriptChangesFor(textOf(document), sourceText, script)
  if (segments.every(({ isOld }) => isOld)) return undefined
  const { duration, shotPacing } = storyboardOptions
  const { hardWarnChars } = getStoryboardSegmentDialogueCapacity(duration, shotPacing)
  /** One that was full from the start bears a few speeches more. */
  const isOverfull = (before: number, now: number) =>
    now > hardWarnChars && estimateStoryboardSegmentCount(now - before, storyboardOptions) > 1
  return [
    ...segments
      .filter(({ isOld }) => isOld)
      .map(({ video, formerLines, lines, isGone }) => {
        const isFull = !isGone && isOverfull(spokenIn(formerLines), spokenIn(lines))
        const remedy = isFull
          ? '用“拆分剧本”重拆，正文没有改过的几段会保持原样。只按现在的正文重修这一段，内容会放不下。'
          : '按现在的正文重修这一段，其余不动。'
        return changeOf(`${isGone ? REMOVAL : CHANGE}-${twoDigits(video)}`, {
          shotIds: [twoDigits(video)],
          sourceQuote: isGone ? '' : bounded(lines.join('\n')),
          message: isGone ? '正文里已经没有这一段了。' : '正文里这一段的内容改过，分镜仍按原来的。',
          suggestion: isGone ? '删去这一段，不用再为它生成视频。' : remedy,
          confidence: isFull ? 'estimate' : 'high',
        })
      }),
    ...newScenes.map((head, at) =>
      changeOf(`${CHANGE}-new-${at + 1}`, {
        sourceQuote: bounded(head),
        message: '正文里这一场是新加的，或者换了位置，分镜还没有跟上。',
        suggestion: '用“拆分剧本”重拆，正文没有改过的几段会保持原样；也可以在分镜里自己改。',
      }),
    ),
  ]
}

/** Whether a storyboard is of the script as it is, or was corrected by hand wherever that had changed. */
export const isOfToday = (document: ChapterParallelDocument, script: string, renamed: Renamed): boolean =>
  isOfScript(document, script, renamed) ||
  findScriptChanges(withPresentNames(document, script, renamed), script)?.length === 0

/** What is known of a storyboard on the script as it is: its report, or else what has changed since it was made. */
export function reportOnScript(
  held: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
): StoryboardSoftCheckReport | undefined {
  const document = withPresentNames(held, script, renamed)
  const { storyboardSoftCheck: report, storyboardOptions: options, modelKey } = document
  const changes = findScriptChanges(document, script)
  // What it once had to follow is no longer asked of it.
  const isLeft = (issue: StoryboardSoftCheckIssue) =>
    !isScriptChange(issue) || changes?.some(({ id }) => id === issue.id)
  if (!changes?.length || !options || (report && isCheckedAgainst(report, script)))
    return report && { ...report, issues: report.issues.filter(isLeft) }
  const { originalOutput, initialIssues, repairedHash, repair } = report ?? {}
  const output = textOf(document)
  const present = createFinalStaticReport({ source: script, output, options, modelKey, originalOutput })
  return {
    ...present,
    issues: [...changes, ...present.issues],
    ...(repair?.applied && { repair, repairedHash, initialIssues }),
  }
}

/** So few segments cost less anew than a whole split, however short the storyboard is. */
const FEW_SEGMENTS = 2

/**
 * What has to be made anew for the script as it is: some segments one by one, or by a new split `all`, or the `rest` of those
 * that stand. Most of the segments take a split, too, unless it may cut through one that stands.
 */
export function findRenewal(
  held: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
): number[] | 'rest' | 'all' {
  if (isOfScript(held, script, renamed)) return []
  const document = withPresentNames(held, script, renamed)
  const changes = findScriptChanges(document, script)
  if (!changes) return 'all'
  if (changes.some(takesSplit)) return 'rest'
  const videos = storyboardIssueVideos(changes.filter((change) => !isRemoval(change)).flatMap(({ shotIds }) => shotIds))
  const text = textOf(document)
  const isFew = videos.length <= Math.max(FEW_SEGMENTS, splitStoryboardVideoBlocks(text).length / 2)
  return isFew || !standInScenes(text, document.sourceText ?? '', script) ? videos : 'rest'
}

const CUTS = '正文改动过的是下面几处。每处的开头另起一段，结尾收在段末，中间照常分段：'

/** For a new split of the `rest`: no segment can stay where the new one goes on into what has changed. */
export function askForCuts(held: ChapterParallelDocument, script: string, renamed: Renamed): string {
  if (findRenewal(held, script, renamed) !== 'rest') return ''
  const document = withPresentNames(held, script, renamed)
  const { segments } = scriptChangesFor(textOf(document), document.sourceText ?? '', script)
  const standing = new Set(segments.flatMap(({ isOld, told }) => (isOld ? [] : told)))
  const lines = linesOf(script)
  const endsOf = (by: 1 | -1) =>
    lines.filter((_, at) => !standing.has(at) && (standing.has(at + by) || !lines[at + by]))
  const last = endsOf(1)
  const cuts = endsOf(-1).map((first, at) => `- 从“${first}”到“${last[at]}”`)
  return cuts.length > 0 ? [CUTS, ...cuts].join('\n') : ''
}

/** The script that the storyboard is of with this report; with one segment `renewed`, between two. Else nothing. */
export function findSourceWith(
  report: StoryboardSoftCheckReport,
  document: ChapterParallelDocument,
  script: string,
  renamed: Renamed,
  renewed?: number,
  output?: string,
): string | undefined {
  const present = withPresentNames(document, script, renamed)
  const isMending = !!findScriptChanges(present, script)?.length
  const isRight = !report.issues.some(({ category }) => category === 'source')
  if (isRight) return isMending || report.status === 'completed' ? script : undefined
  if (!isMending || !present.sourceText || renewed === undefined) return undefined
  return scriptChangesFor(textOf(present), present.sourceText, script).sourceWith(renewed, output)
}

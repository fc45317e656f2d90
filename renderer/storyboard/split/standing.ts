import { useAppStore } from '@renderer/store'
import { formerStoryboards } from '@renderer/store/chapters/former-storyboards'
import { renamer } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { renamedCast, renamedIn, surelyRenamed } from '@shared/episodes/name-index'
import { unquotedRenamed, withPresentNames } from '@shared/storyboard/present-names'
import { findRenewal } from '@shared/storyboard/script-changes'
import { withPresentPlan } from '@shared/storyboard/segment-blocks'
import { splitStoryboardVideoBlocks } from '@shared/storyboard/segments'
import { isOfOrder, type SplitTarget } from '@shared/storyboard/split-target'
import { withStandingSegments } from '@shared/storyboard/standing-segments'
import { isLabelled, linesOf, withSceneHead, wordsOfLine } from '@shared/storyboard/told-lines'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { anyOf } from '@shared/text/search'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'
import { isConflictCopy } from '@shared/text/title-marks'
import { copySegmentImages } from '../segment-images'

interface SplitEpisode extends Pick<SplitTarget, 'documentId' | 'replaced'> {
  projectId: string
  chapterId: string
  script: string
  /** The storyboards of the drama, as they were when it was ordered. */
  documents: readonly ChapterParallelDocument[]
}

/**
 * Puts the segments back of which the script is as it was, in what a like order has made anew. A scene that has come from
 * another episode brings its own. `kept` are their numbers.
 */
export async function keepStanding(
  output: string,
  order: Partial<ChapterParallelDocument>,
  { projectId, chapterId, script, documentId, replaced, documents }: SplitEpisode,
): Promise<{ storyboard: string; kept: number[] }> {
  const store = useAppStore()
  const workspace = store.getProjectWorkspace(projectId)
  const renamed = renamedIn(workspace)
  const [rename, sure] = [renamer(renamed), surelyRenamed(workspace.characters)]
  const cast = renamedCast(workspace.characters)
  // 外明月 and 明月高 are the moon, where still said. Beside it, she was 明月 only if her script has called her so.
  const words = `(?:${anyOf(cast.flatMap(([, ...former]) => former)) || '$^'})`
  const now = renamer(sure)(`${script}\n${output}`)
  const moons = [`\\p{L}${words}`, `${words}\\p{L}`].flatMap((place) => now.match(new RegExp(place, 'gu')) ?? [])
  const isWhole = ({ content }: ChapterParallelDocument) => !isIncompleteScriptSplitDocument(content)
  const { segmentCount = 'unlimited' } = order.storyboardOptions ?? {}
  let made = { storyboard: output, kept: [] as number[] }

  const renewal = replaced && isWhole(replaced) ? findRenewal(replaced, script, renamed) : 'all'
  // Whoever might have had a few of them made anew or taken out, and orders all, wants all.
  if (Array.isArray(renewal)) return made
  const linesIn = (text: string) => linesOf(rename(text)).flatMap((line) => (isLabelled(line) ? [] : wordsOfLine(line)))
  const story = linesIn(script).join('\n')
  /** Most episodes have no two lines in common, and comparing them takes long. */
  const mayShare = ({ sourceText = '' }: ChapterParallelDocument) =>
    linesIn(sourceText).some((line, at, all) => at > 0 && story.includes(`${all[at - 1]}\n${line}`))
  const others = documents.filter((held) => held.chapterId !== chapterId && !isConflictCopy(held))
  // Of what two of them tell, the later one is put back. What this episode has had last comes before all.
  for (const held of [...formerStoryboards(projectId).reverse(), ...others, ...(replaced ? [replaced] : [])]) {
    const isOwn = held.chapterId === chapterId
    // What was wished for one episode is no wish for another. A script with one scene more is cut into one segment more.
    const storyboardUserPrompt = (isOwn || order.storyboardUserPrompt) && held.storyboardUserPrompt
    const storyboardOptions = held.storyboardOptions && { ...held.storyboardOptions, segmentCount }
    const isLike = isWhole(held) && isOfOrder({ ...held, storyboardUserPrompt, storyboardOptions }, order)
    if (!isLike || (held !== replaced && !mayShare(held))) continue
    const there = isOwn ? undefined : workspace.chapters.find(({ id }) => id === held.chapterId)
    const scriptThere = there && getPlainTextFromEditorContent(await store.peekChapterBody(there, projectId))
    const { content, sourceText = '' } = withPresentNames(held, script, renamed)
    const then = renamer(sure)(held.sourceText ?? '').replace(new RegExp(anyOf(moons), 'g'), '')
    const own = cast.map(([to, ...all]) => [to, ...all.filter((by) => !now.includes(by) || then.includes(by))] as const)
    const called = renamer([...moons.map((place) => [place] as const), ...sure, ...own])
    // The new ones beside them, and what is fixed for the film, call everybody so.
    const storyboard = unquotedRenamed(getScriptSplitTextFromEditorContent(content), called)
    const hasOtherCount = held.storyboardOptions?.segmentCount !== segmentCount
    const present = isOwn ? script : withSceneHead(script, sourceText)
    const former = { storyboard, script: sourceText, hasOtherCount, scriptThere }
    const next = withStandingSegments(made.storyboard, former, present, made.kept)
    if (next.storyboard !== made.storyboard) copySegmentImages(store, projectId, held, { id: documentId, chapterId })
    made = next
  }
  // Its plan counts the segments of the answer.
  const videosIn = (text: string) => splitStoryboardVideoBlocks(text).map(({ video }) => video)
  const [planned, filmed] = [videosIn(output), videosIn(made.storyboard)]
  const told = planned.length === filmed.length ? made.kept : planned.concat(filmed)
  return { ...made, storyboard: told.reduce(withPresentPlan, made.storyboard) }
}

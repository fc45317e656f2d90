// A storyboard of which one segment was made anew, or taken out.
import { serializeStoryboardMarkdownToHtml } from '@renderer/markdown/editor-html'
import type { AppStore } from '@renderer/store'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { renamedIn } from '@shared/episodes/name-index'
import { storyboardIssueVideos } from '@shared/storyboard/check-shots'
import { hashStoryboardContent } from '@shared/storyboard/check-text'
import { withHeldSections } from '@shared/storyboard/editor-html'
import { editedTo } from '@shared/storyboard/present-style'
import { findSourceWith, reportOnScript } from '@shared/storyboard/script-changes'
import { extractStoryboardVideoBlock, withPresentPlan } from '@shared/storyboard/segment-blocks'
import { copyOfRepaired } from '@shared/storyboard/split-document'
import type { StoryboardSoftCheckReport } from '@shared/storyboard/types'
import { carrySegmentImages, keepCopy } from './segment-images'
import { storyboardTextOf } from './soft-check-guard'

/** `source` is the text that it is of now, where that has changed. */
export function writeRepaired(
  store: AppStore,
  projectId: string,
  held: ChapterParallelDocument,
  output: string,
  report: StoryboardSoftCheckReport,
  source?: string,
): ChapterParallelDocument | undefined {
  const copy = copyOfRepaired(held)
  if (copy) keepCopy(store, projectId, held, copy)
  const content = withHeldSections(serializeStoryboardMarkdownToHtml(output), held.content)
  const outputHash = hashStoryboardContent(content)
  const storyboardSoftCheck = { ...report, outputHash, repairedHash: outputHash }
  // What the author has ordered for one segment is his work on the whole: no new storyboard takes its place unseen.
  const repaired = {
    ...editedTo(held, content),
    ...(source !== undefined && sourceFieldsOf(source)),
    storyboardSoftCheck,
  }
  carrySegmentImages(store, projectId, held, repaired)
  return store.upsertChapterParallelDocument(projectId, repaired)
}

/** Takes out a segment of which the script has no line left. The report keeps the text before, and the canvas its clip. */
export function removeSegment(store: AppStore, held: ChapterParallelDocument, script: string, video: number): void {
  const renamed = renamedIn(store)
  const report = reportOnScript(held, script, renamed)
  const text = storyboardTextOf(held)
  const range = extractStoryboardVideoBlock(text, video)
  if (!report || !range) return
  const issues = report.issues.filter(({ shotIds }) => !storyboardIssueVideos(shotIds).includes(video))
  const left = { ...report, issues, originalOutput: report.originalOutput ?? text }
  const source = findSourceWith(left, held, script, renamed, video)
  const output = withPresentPlan(text.slice(0, range.start) + text.slice(range.end), video)
  writeRepaired(store, store.selectedProjectId, held, output, left, source)
}

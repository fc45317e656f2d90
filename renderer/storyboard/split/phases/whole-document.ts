// The end of every split whose document is whole after one or two answers.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { twoDigits } from '@shared/storyboard/segments'
import type { SplitAuthor } from '@shared/storyboard/split-document'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { createFinalStaticReport, createStoryboardStaticReport } from '@shared/storyboard/static-report'
import type { StoryboardOptions } from '@shared/storyboard/types'
import { doneWord, type SplitPhases } from './types'

const HAS_SEGMENTS = /^##\s*视频编号\s*\d/m

function checkByRules(run: SplitPhases, options: StoryboardOptions, output: string, modelKey: string) {
  const check = run.autoSoftCheck ? createStoryboardStaticReport : createFinalStaticReport
  return check({ source: run.sourceText, output, options, modelKey })
}

export async function saveWholeDocument(
  run: SplitPhases,
  output: string,
  author: SplitAuthor,
): Promise<ChapterParallelDocument> {
  const { skill, options, documents, message } = run
  if (options && (skill.id === AUTO_STORYBOARD_SKILL_ID || HAS_SEGMENTS.test(output))) {
    const { storyboard, kept } = await run.keepStanding(output)
    const report = checkByRules(run, options, storyboard, author.modelKey)
    const saved = await documents.saveFinished(storyboard, author, report)
    const isReviewed = saved.storyboardSoftCheck?.status === 'running'
    const next = isReviewed ? '正在后台轻量软校验' : '规则检查已保存'
    message?.success(`分镜已生成，${next}（可直接查看或编辑）`)
    if (kept.length) message?.info(`视频 ${kept.map(twoDigits).join('、')} 讲的正文没有改过，保持原样`)
    return saved
  }
  const saved = await documents.saveFinished(output, author)
  message?.success(`拆分稿${doneWord(run)}`)
  return saved
}

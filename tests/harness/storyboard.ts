// What scenarios and the benchmark know of automatic storyboards.
import type { ChapterParallelDocument } from '@shared/chapters/types'
import { hashStoryboardCheckText } from '@shared/storyboard/check-text'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { normalizeStoryboardSoftCheckReport } from '@shared/storyboard/soft-check-report'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { aParallelDocument } from '@shared/testing/builders'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { getScriptSplitTextFromEditorContent } from '@shared/text/split-text'

const SHOTS = ['推开第%扇铁门', '用手电扫过货架', '停在%号箱子前', '蹲下查看封条', '听见身后的脚步']

/** A segment of 15 seconds and five shots, which the rules accept. */
export function aSegment(video: number, mark = ''): string {
  const number = String(video).padStart(2, '0')
  const shots = SHOTS.map((text, index) => {
    const [start, end] = [index * 3, index * 3 + 3]
    const picture = `林晚${text.replace('%', String(video))}${index === 0 ? mark : ''}，灯光从左侧照来`
    return `### 镜头0${index + 1}（${start}–${end}秒｜近景）\n- ${start}–${end}秒｜${picture}`
  })
  const header = `## 视频编号 ${number}｜第${video}扇门`
  return [header, '场景：渡口仓库', '人物：林晚', ...shots, '←衔接至：林晚留在原位'].join('\n')
}

const storyboardOptions = (segmentCount: number) =>
  normalizeStoryboardOptions({
    scriptSplitStoryboardDuration: '15',
    scriptSplitStoryboardShotPacing: 'classic',
    scriptSplitStoryboardSegmentCount: segmentCount,
  })

const toHtml = (line: string) => {
  const [, marks = '', text = ''] = /^(#+|-|) ?(.*)$/.exec(line) ?? []
  if (marks === '-') return `<ul><li><p>${text}</p></li></ul>`
  const tag = marks ? `h${marks.length}` : 'p'
  return `<${tag}>${text}</${tag}>`
}

/** Of the episode with this text, with a finished check. `mark` stands in the first shot of each segment. */
export function aCheckedStoryboard(
  source: string,
  segmentCount: number,
  { mark, ...members }: Partial<ChapterParallelDocument> & { mark?: string } = {},
): ChapterParallelDocument {
  const segments = Array.from({ length: segmentCount }, (_, index) => aSegment(index + 1, mark))
  const lines = ['# 自动分镜', ...segments, '## 自检', '- 已核对全部镜头'].join('\n').split('\n')
  const content = lines.map(toHtml).join('')
  const issue = {
    id: 'model-1',
    origin: 'model',
    category: 'continuity',
    shotIds: ['03-02'],
    outputQuote: '林晚用手电扫过货架',
    message: '上一镜手电还在桌上，这里却已经拿在手里。',
    suggestion: '补一个拿起手电的动作。',
    confidence: 'medium',
  }
  return aParallelDocument({
    id: 'storyboard',
    title: '自动分镜',
    skillId: AUTO_STORYBOARD_SKILL_ID,
    skillName: '自动分镜',
    storyboardDuration: '15',
    storyboardOptions: storyboardOptions(segmentCount),
    content,
    storyboardSoftCheck: normalizeStoryboardSoftCheckReport({
      version: 1,
      status: 'completed',
      checkedAt: '2025-05-01T08:00:00.000Z',
      sourceHash: hashStoryboardCheckText(getPlainTextFromEditorContent(source)),
      outputHash: hashStoryboardCheckText(getScriptSplitTextFromEditorContent(content)),
      modelKey: 'gpt-5.4',
      checks: [{ id: 'continuity', status: 'checked', summary: '道具与站位已逐镜核对。' }],
      issues: [issue],
      initialIssues: [issue],
      initialIssueCount: 1,
      repair: {},
    }),
    ...members,
  })
}

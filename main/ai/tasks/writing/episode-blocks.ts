// An episode's neighbours and its style reference, as the writing contract shows them.

import { block, bullets, lines, optionalBlock, optionalField, textOf } from '@shared/ai/prompt-layout'
import { toldSummary } from '@shared/chapters/outline-summary'
import { stripShortDramaNextEpisodePreview } from '@shared/short-drama/hook-labels'
import { asRecord } from '@shared/values'
import { formatMissingChapters } from '../prompt/story'

const STYLE_HEADING = '【风格指纹：软约束】'
const KNOB_WORD = /台词|对白|句|节奏|密度|OS|VO|动作|镜头|粗粝|口语|禁|避免|标点|停顿|状态|情绪|声线/

export function formatEpisodeHandoff(handoff: unknown): string {
  const previous = asRecord(handoff)
  const { title, endingText, missing } = previous
  const summary = toldSummary(previous)
  const ending = stripShortDramaNextEpisodePreview(textOf(endingText)).trim()
  if (!ending && !summary) return ''
  return lines(
    '== 上一集实际正文参考（低于当前集纲） ==',
    optionalField('上一集', title),
    optionalField('上一集集纲', summary),
    optionalBlock('上一集正文结尾', ending),
    formatMissingChapters(missing, '集'),
    '使用边界：上一集正文只用来保证衔接；与当前分集集纲冲突时以当前集纲为准，不要沿着上一集写偏的结尾继续写。',
  ).replace(/\n\s*\n/g, '\n')
}

export function formatNextEpisodeBoundary(boundary: unknown): string {
  const { title, summary } = asRecord(boundary)
  if (!textOf(title) && !textOf(summary)) return ''
  return lines(
    '== 下一集边界（禁止提前写入） ==',
    optionalField('下一集', title),
    optionalField('下一集集纲', summary),
    '边界要求：本集停在自己的集纲规定的状态上，不得提前完成下一集集纲里的主事件、转场结果或新反转。',
  )
}

export function formatStyleKnobs(styleReference: unknown): string {
  const reference = textOf(styleReference)
  if (!reference) {
    return lines(
      STYLE_HEADING,
      '主文风：没有提供明确的风格指纹，按角色声线、题材和短剧格式来写。',
      '默认旋钮：台词密度高，动作段短，OS/VO 少量点睛，不用小说式的比喻。',
    )
  }
  // Each document stands below its title, and has rules of its own.
  const documents = reference.split(/^【.*】$/m).map((text) =>
    text
      .split('\n')
      .map((line) => line.replace(/^[-*#\s]+/, '').trim())
      .filter(Boolean),
  )
  const notes = documents.flat()
  const knobs = documents.flatMap((lines) => lines.filter((line) => KNOB_WORD.test(line)).slice(0, 8))
  const examples = notes.filter((line) => /[：:]/.test(line) && line.length <= 80).slice(0, 3)
  return lines(
    STYLE_HEADING,
    '主文风只影响台词密度、句长节奏、动作段的颗粒度、OS/VO 倾向和禁用句式，不得覆盖分集事实、角色声线和剧本格式。',
    knobs.length > 0 ? block('风格旋钮', bullets(knobs)) : block('风格摘要', reference.slice(0, 600)),
    optionalBlock('代表句式（只学节奏，不照抄）', bullets(examples)),
    '禁用：桥段池材料不得进入正文；不得照搬参考作品的专有名词、人物、设定、台词或具体事件。',
  )
}

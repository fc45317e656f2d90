// Writes a screenplay out again with those of a doctor's findings mended that the author has chosen.

import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { readManuscript } from '@shared/ai/manuscript'
import { block, blocks, lines, numbered, optionalField, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { PLAIN_REPAIR_REPORT, type ScreenplayRevision } from '@shared/ai/tasks/screenplay'
import { recordList, trimmedText } from '@shared/values'
import { diffArrays } from 'diff'
import { splitScreenplayReply } from './reply'
import { castAndConstraints, DOCTOR_TASK } from './review'

type Input = PromptInput<'screenplay-repair'>

const SCRIPT_HEADING = /^(?:[#*]|[^\S\n])*【修订后剧本】[*：: ]*$/m
const NOTES_HEADING = /^(?:[#*]|[^\S\n])*【修订说明】[*：: ]*/m

const ROLE = lines(
  '你是独立 screenplay-repair 改稿编剧。会诊已经结束，作者从意见里勾选了要改的几条；你把这几条改到位，其余一字不动。',
  '你交的是一份独立的修订版本，不写入正式章节。Skill 里的判断标准照用，它的报告格式不适用于本任务。若须用 JSON 返回，字段是 revisedText 和 reportMarkdown。',
)

const RULES = numbered(
  '只处理勾选的问题。没被点到的场次、动作和台词原样照抄，不顺手润色，不改场号、人名和格式。',
  '先弄清每条意见的病根，再找最小的改法：能改一句不改一段，能补一个动作不加一场戏。意见里的建议是方向，写出来的必须是能演、能拍的成稿。',
  '缺铺垫的，补在事情发生之前；不要让人物在事发时用一段话解释自己。',
  '只用剧本里已有的人物、物件和事实，不新增身世、秘密、金额或后续情节，不改变结局和结尾的悬念。',
  '改完一处，把前后各两个来回再读一遍：问答、称呼、谁知道什么、东西在谁手里，受牵连的一并理顺。台词仍要是这个人说的话。',
  '两条意见冲突时，以 must-fix 的为先。不添新设定就改不了的，保留原文，在修订说明里写明要作者决定什么。',
  '从第一行写到最后一行，不得用“此处不变”“同上”省略，剧本里不夹批注。',
)

const FORMAT = lines('【修订后剧本】', '（完整剧本）', '【修订说明】', '（按问题的顺序逐条写：改在哪一场，怎么改的）')

function buildPrompt(input: Input) {
  const { context } = input
  const findings = recordList(context.selectedFindings).map((finding) => JSON.stringify(finding))
  const user = blocks(
    block('修订规则', RULES),
    context.specialty === 'dialogue-diagnostic' && '这些意见来自台词诊断：只改台词和它的状态括号，不动情节与场次。',
    block('项目 skills', input.skillsBlock, '无'),
    block('作者勾选的问题', numbered(...findings), '无。只按用户要求修订。'),
    castAndConstraints(context),
    optionalField('作者的写作要求', context.writingWishes),
    optionalField('用户要求', context.userPrompt),
    block('待修订剧本', textOf(context.sourceText)),
    block('严格按下面两段输出，不要代码围栏', FORMAT),
  )
  return withPreamble(input, { system: ROLE, user })
}

/** Worked out here: a model's own account of its changes leaves out those that it did not mean to make. */
function describeChanges(source: string, revised: string): string {
  const linesOf = (text: string) => text.split('\n').flatMap((line) => line.trim() || [])
  const changed = diffArrays(linesOf(source), linesOf(revised)).flatMap(({ added, removed, value }) =>
    added || removed ? value.map((line) => `${added ? '+' : '-'} ${line}`) : [],
  )
  return changed.length > 0 ? lines('```diff', ...changed, '```') : '修订稿与原稿没有差异。'
}

function normalize(reply: string, { context }: Input): ScreenplayRevision {
  const { markdown, json } = splitScreenplayReply(reply)
  const [script = '', notes = ''] = (markdown.split(SCRIPT_HEADING).at(-1) ?? '').split(NOTES_HEADING)
  const revisedText = readManuscript(trimmedText(json?.revisedText) || script, { own: textOf(context.sourceText) })
  return {
    revisedText,
    reportMarkdown: trimmedText(json?.reportMarkdown) || notes.trim() || PLAIN_REPAIR_REPORT,
    diffMarkdown: describeChanges(textOf(context.sourceText), revisedText),
  }
}

export const screenplayRepairHandler: AiTaskHandler<'screenplay-repair'> = {
  ...DOCTOR_TASK,
  name: 'screenplay-repair',
  buildPrompt,
  normalize,
  texts: textsUnder('revisedText'),
  validate: ({ revisedText }) => revisedText !== '',
  describeValidationErrors: () => ['revisedText 不能为空'],
}

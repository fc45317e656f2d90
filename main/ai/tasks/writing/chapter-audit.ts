import { type AuditIssue, normalizeAuditPass, readSeverity } from '@shared/ai/audit'
import { extractJsonObject } from '@shared/ai/extract-json'
import { unusableAnswer } from '@shared/ai/fate'
import type { AiTaskHandler } from '@shared/ai/handler'
import {
  block,
  blocks,
  bullets,
  field,
  JSON_ONLY,
  lines,
  numbered,
  replyFormat,
  textOf,
  withPreamble,
} from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { readRecords } from '@shared/ai/reply-values'
import { countTextCharacters } from '@shared/transfer/imported-text'
import { finiteNumber, isRecord } from '@shared/values'
import { formerNameNotes } from '../prompt/cast'
import { authorWishesBlock } from '../prompt/references'
import { STORY_END_CHECK } from '../prompt/story'
import { memoList } from './chapter-blocks'
import { WORN_WORDS } from './prose-craft'

const FORM = { audit: { pass: true, wordCount: 0, issues: [{ severity: '', category: '', ref: '', hint: '' }] } }

const AUDIT_SYSTEM = blocks(
  `你是小说章节审计员。请检查写手刚写完的初稿，是否在正文里真正履行了写作备忘的硬契约。只报告能在正文或备忘里找到依据的问题，不凭个人口味挑剔。${JSON_ONLY}`,
  block(
    '按以下顺序逐项检查',
    numbered(
      '兑现：备忘里的每条 payoff，正文中都有一处能定位的具体动作、物件或对白来落实；顺口一提或只在心里想过，都不算。',
      '章尾改变：备忘里的每条 endingChange 在章尾确实发生了（信息、关系、物理或权力的变化）。',
      '底牌：备忘里暂不掀的内容没有泄露。',
      '红线：正文没有触碰备忘里的任何一条红线。',
      '开头钩子：前 100 字里有具体的动作、对白、反差、信息冲击或未完成的动作。',
      `结尾钩子：有未完成的动作或新信息把读者带进下一章，而不是总结式收尾、道理升华或廉价预告。${STORY_END_CHECK}`,
      '字数：实际字数在目标字数的 ±20% 以内。',
      `硬规则：没有破折号“——”，没有高疲劳词（${WORN_WORDS}），没有章内分隔符（“---”“#”）。`,
      '主文风：提供了主文风参考时，正文遵循它的句式、对白和节奏倾向，没有混入桥段池作品的文风。',
      '桥段池：提供了桥段池参考时，正文只借用冲突功能、反转铺垫、爽点释放或章末钩子，没有照搬人物、设定、台词或具体事件。',
      '项目约束：提供了项目硬约束时，正文没有违反任何 locked 或 core 的设定。',
    ),
  ),
  block(
    '每条问题的写法',
    bullets([
      'severity：critical（payoff 没有兑现、章尾改变没有发生、触碰红线、泄露底牌、违反项目硬约束）、warning（钩子偏弱、字数偏离）或 hint（高疲劳词、句式单调）。',
      'category：payoff、ending-change、hold、do-not-do、opening-hook、ending-hook、word-count、hard-rule、main-style、beat-pool、project-constraint 之一。',
      'ref：payoff 类问题照抄备忘里那一条的原文，其他问题摘录正文中的相关片段。',
      'hint：用一句话说明怎样改。',
    ]),
  ),
  replyFormat(FORM).replace('true', 'true|false'),
  '通过标准：没有 critical 问题，并且 warning 不超过 2 条时，pass 为 true。',
)

export function formatMemoForAudit(memo: unknown): string {
  if (!isRecord(memo)) return blocks('## 写作备忘', '（本章无写作备忘）')
  return lines(
    '## 写作备忘（审计基准）',
    field('当前任务', memo.currentTask ?? '未指定'),
    field('读者期待', memo.readerExpectation ?? '未指定'),
    memoList('该兑现的（payoffs）', memo.payoffs),
    memoList('暂不掀的（holds）', memo.holds),
    memoList('章尾必须发生的改变（endingChanges）', memo.endingChanges),
    memoList('本章红线（doNotDo）', memo.doNotDo),
  )
}

const section = (heading: string, text: unknown) => textOf(text) && blocks(`## ${heading}`, textOf(text))

/** A finding is kept as long as it says anything. */
function readIssues(issues: unknown): AuditIssue[] {
  return readRecords(issues, 'ref', 'hint')
    .map(({ severity, category, ref, hint }) => ({
      severity: readSeverity(severity),
      category: textOf(category) || 'hard-rule',
      ref: textOf(ref),
      hint: textOf(hint),
    }))
    .filter(({ ref, hint }) => ref || hint)
}

export const chapterAuditHandler: AiTaskHandler<'chapter-audit'> = {
  name: 'chapter-audit',
  outputType: 'json',
  defaultCapabilities: ['chapters', 'analysis'],
  buildPrompt(input) {
    const { context } = input
    const draft = textOf(context.draftText)
    const passages = textOf(context.passagesBlock)
    return withPreamble(input, {
      system: AUDIT_SYSTEM,
      user: blocks(
        // A model cannot count, and would have a chapter of the right length padded or cut.
        `请审计下面这一章的初稿。程序统计的实际字数是 ${countTextCharacters(draft)} 字，字数检查和 wordCount 以此为准。`,
        authorWishesBlock(context),
        formatMemoForAudit(context.chapterMemo),
        field('目标字数', context.targetWordCount),
        section('主文风参考', context.referenceStyleContext),
        section('桥段池参考', context.referenceBeatPoolContext),
        section('项目约束', context.projectConstraints),
        section(
          '前文已经写到的（正文与它矛盾的，按 project-constraint 报告）',
          lines(formerNameNotes(passages, context.characters), passages),
        ),
        '## 章节正文',
        draft,
        '返回审计 JSON。',
      ),
      form: FORM,
    })
  },
  normalize(reply) {
    const data = extractJsonObject(reply)
    const audit = isRecord(data.audit) ? data.audit : data
    // Any other object has no issues either, and would pass the chapter unread.
    if (audit.pass === undefined && !Array.isArray(audit.issues)) throw unusableAnswer('没有审计结论')
    const issues = readIssues(audit.issues)
    const wordCount = Math.max(0, Math.round(finiteNumber(audit.wordCount) ?? 0))
    return { audit: { pass: normalizeAuditPass(audit.pass, issues), wordCount, issues } }
  },
  texts: textsUnder('hint'),
  validate: () => true,
}

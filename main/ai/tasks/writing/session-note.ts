import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { blocks, bullets, field, JSON_ONLY, lines, replyFormat } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { asRecord, textFields } from '@shared/values'

const SYSTEM = lines(
  `你是写作过程的记录者，负责从刚生成的章节里提炼关键经验，留给下一章使用。${JSON_ONLY}`,
  bullets([
    'craftDecisions：本章用到的技法或节奏策略，一两句话，要具体到“用对白带出信息”“用一个感官锚点转场”这种程度。',
    'effectiveReferences：帮助最大的参考或技能，写技能名或参考文件名；没有就写“无”。',
    'nextChapterAdvice：根据本章结尾的局面，用一两句具体的话说明下一章必须留意什么。',
  ]),
)

const FORM = { sessionNote: { craftDecisions: '', effectiveReferences: '', nextChapterAdvice: '' } }

export const chapterSessionNoteHandler: AiTaskHandler<'chapter-session-note'> = {
  name: 'chapter-session-note',
  outputType: 'json',
  defaultCapabilities: [],
  resolveMaxTokens: () => 500,
  buildPrompt: ({ context }) => ({
    system: SYSTEM,
    user: blocks(
      lines(
        '刚完成的章节信息：',
        field('章节标题', context.chapterTitle),
        field('章节摘要', context.chapterSummary),
        field('写作备忘中的情绪轨迹', context.emotionArc, '未指定'),
        field('章节结尾片段', context.endingSnippet),
        field('审计结果', context.auditSummary, '未审计'),
      ),
      replyFormat(FORM),
    ),
    form: FORM,
  }),
  normalize(reply) {
    const note = asRecord(extractJsonObject(reply).sessionNote)
    return {
      sessionNote: {
        ...textFields(note, 'craftDecisions', 'effectiveReferences', 'nextChapterAdvice'),
      },
    }
  },
  texts: textsUnder('sessionNote'),
  validate: ({ sessionNote }) => Boolean(sessionNote.craftDecisions || sessionNote.nextChapterAdvice),
  describeValidationErrors: () => ['craftDecisions 和 nextChapterAdvice 不能都为空'],
}

// Who the protagonist of the adaptation could be.
import type { AiTaskHandler } from '@shared/ai/handler'
import { blocks, field, lines, requirements, withPreamble } from '@shared/ai/prompt-layout'
import { EVIDENCE_TEMPLATE, jsonText, MARKER_NOTE, MARKER_TEXT_ONLY, NO_SOURCE, readingMarkers } from './marker-text'

const TASK = 'adaptation-lead-identify'

const ROLE =
  '你是长篇小说改编的主角候选编辑。你要找的是能撑起整部短剧的人：故事因谁的欲望而动，代价由谁来付，观众会替谁着急。'

const EVIDENCE_RULE =
  '候选只能来自给出的章节证据。不按题材套路补人，不因为“这类书通常有一位霸总”就造出一位；出场多但不推动局面的人，不算主角。不写分集大纲。'

const TEMPLATE = lines(
  '<LEAD>',
  'NAME: 原文中最常用的姓名',
  'ROLE: male-lead',
  'CONFIDENCE: 0.8',
  'REASON: 他要什么，主动做了什么，哪些局面因他改变',
  EVIDENCE_TEMPLATE,
  '</LEAD>',
)

export const leadHandler: AiTaskHandler<typeof TASK> = {
  ...readingMarkers(TASK),
  buildPrompt(input) {
    const { context } = input
    return withPreamble(input, {
      system: lines(ROLE, MARKER_TEXT_ONLY, EVIDENCE_RULE),
      user: blocks(
        lines(
          field('参考作品', context.sourceTitle, '未命名作品'),
          field('章节索引', jsonText(context.chapterManifest ?? [])),
          field('正文/分块', context.sourceText, NO_SOURCE),
        ),
        requirements(
          '至少给出一位候选，最可能的排在最前。每位都写姓名、角色类型、置信度、理由和章节证据。',
          'ROLE 从 male-lead、female-lead、dual-lead、other 中选一个；两个人分量相当、缺一不可时，才用 dual-lead。',
          '拿不准就降低置信度，并在理由里说明卡在哪里，不要用肯定的语气掩盖。',
        ),
        MARKER_NOTE,
        TEMPLATE,
      ),
    })
  },
}

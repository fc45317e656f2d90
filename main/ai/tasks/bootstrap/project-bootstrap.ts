import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler } from '@shared/ai/handler'
import { askInForm, blocks, JSON_ONLY, requirements } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { EMPTY_NODE } from '../outline/nodes'
import { writingStyleForNotes } from '../prompt/references'
import { EMPTY_WORLDVIEW, WORLDVIEW_TYPE_RULE } from '../story/worldview'
import { projectBrief } from './brief'
import { emptyLists, readEntries } from './records'

const FORM = { worldviewEntries: [EMPTY_WORLDVIEW], outlineItems: [EMPTY_NODE] }

export const projectBootstrapHandler: AiTaskHandler<'project-bootstrap'> = {
  name: 'project-bootstrap',
  outputType: 'json',
  defaultCapabilities: ['settings', 'worldview', 'outline', 'writing-style'],
  buildPrompt: (input) =>
    askInForm(input, FORM, {
      system: `你是小说项目初始化助手。${JSON_ONLY}字段必须包含 worldviewEntries 和 outlineItems。`,
      user: blocks(
        '请为下面这个小说项目生成首批世界观设定和剧情大纲。',
        projectBrief(input.context, '首批大纲只从桥段池借鉴桥段功能、冲突组织、支线结构、反转铺垫、爽点释放和章尾钩子'),
        requirements(
          'worldviewEntries 包含 3 条设定，每条都有 type、title、content。',
          `${WORLDVIEW_TYPE_RULE}。`,
          'outlineItems 包含 3 条章节大纲，每条都有 title、wordTarget、conflict、summary。',
          'wordTarget 写成“预估 xxxx字”，并与作品长度的节奏相称。',
          '全部使用中文，紧贴题材、长度和简介。',
          '三条设定互相支撑，三条大纲连续推进，后一条由前一条的结果引出。',
          '简介里已经点明的目标、关系或异常事件，优先写进去。',
          '桥段池的来源先抽象成可复用的情节功能，再融入本书，不得照搬。',
          writingStyleForNotes(input.context),
        ),
      ),
    }),
  normalize(reply) {
    const { worldviewEntries, outlineItems } = extractJsonObject(reply)
    return {
      worldviewEntries: readEntries(worldviewEntries, EMPTY_WORLDVIEW),
      outlineItems: readEntries(outlineItems, EMPTY_NODE),
    }
  },
  texts: textsUnder('conflict', 'summary', 'content'),
  validate: (lists) => emptyLists(lists).length === 0,
  describeValidationErrors: emptyLists,
}

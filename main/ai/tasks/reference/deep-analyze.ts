// Takes a novel apart by fixed dimensions, one document each.
import type { AiTaskHandler } from '@shared/ai/handler'
import { blocks, bullets, field, lines, numbered, optionalField, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { DOCUMENT_AGENT, markdownTable, ROUNDS_RULE, SUMMARY_RULE } from './agent-prompt'

const DIMENSIONS = [
  [
    '总纲',
    'reference-summary',
    '《xxx》｜深度拆书总纲',
    '文风、视角、节奏、题材位置、卖点。用一句话说清读者为哪一口来、又为什么留下',
  ],
  ['主角', 'reference-chunk', '《xxx》｜主角：xxx', '动机、弱点、成长弧线；他每次往上走，付出了什么'],
  ['每个关键配角、反派', 'reference-chunk', '《xxx》｜配角：xxx', '功能位、自己的算盘、手里的筹码，怎样逼主角选择'],
  [
    '主线骨架',
    'reference-chunk',
    '《xxx》｜主线：xxx',
    '阶段目标、阻力升级、关键转折、阶段回报，以及每个阶段怎样欠下下一个',
  ],
  ['每条关键支线（可选）', 'reference-chunk', '《xxx》｜支线：xxx', '从哪里起，何时与主线相撞，给主线添了什么'],
  [
    '前三章，每章一份',
    'reference-chunk',
    '《xxx》｜第一章桥段拆解',
    '按先后拆成桥段：发生什么、起什么作用、读者此刻在等什么；章首靠什么拉人，章尾停在哪里',
  ],
  [
    '设定与世界观',
    'reference-chunk',
    '《xxx》｜设定：xxx',
    '金手指、力量体系：给什么、限什么、怎样升级，各自生出哪类冲突',
  ],
]

export const referenceDeepAnalyzeHandler: AiTaskHandler<'reference-deep-analyze'> = {
  ...DOCUMENT_AGENT,
  name: 'reference-deep-analyze',
  buildPrompt(input) {
    const { context, skillsBlock } = input
    return withPreamble(input, {
      system: blocks(
        '你是砚舟写作“知识中心”流水线里的拆书 agent。任务：把一部参考小说深度拆解成若干份结构化知识文档，供以后写作时检索。拆的是手艺：每条结论都要让另一位作者知道，换一个故事该怎样照做。',
        lines(
          '## 强制工作流程',
          numbered(
            '先调用 `skill_load("story-long-analyze")`。工具回报 skill 不存在时，改用你自己的网文拆书框架，任务照常进行。',
            '模板等下一步用得上时再读，例如 `skill_read_reference("story-long-analyze", "references/output-templates.md")`；不要一次全部读完。',
            '按维度逐个拆解原文，每拆完一个维度，立刻调用 `knowledge_save_document` 保存，再拆下一个。',
          ),
        ),
        blocks(
          '## 必须产出的维度（每个一份独立 knowledge_save_document）',
          markdownTable(['维度', 'sourceType', '标题格式', '写清什么'], DIMENSIONS),
          `content 一律用结构化 Markdown；每份文档附 3 到 8 个 keywords（人名、桥段类型、关键设定词）。${SUMMARY_RULE}`,
        ),
        lines(
          '## 关键约束',
          bullets([
            '不大段照录原文，只提炼手法、桥段功能和人物逻辑。',
            '人名、地名、势力名只出现在标题、keywords 和 metadata 里；正文用“主角”“反派 A”“势力 B”这样的称呼，写作 agent 才能直接套用这套模式。',
            '原文太长拆不完时，先做总纲、前三章、主角和主线，其余可以放弃。',
            '只拆读到的内容，没有读到的部分写明“原文未覆盖”，不凭印象补写。',
            `一份写好就保存一份，不要攒到最后。${ROUNDS_RULE}`,
          ]),
        ),
        lines(
          '## 完成标志',
          '至少保存 4 份文档：总纲、主角、主线必须有，另加至少一份章节桥段拆解。然后用中文简短总结，写明共保存了几份；不要输出 JSON。',
        ),
      ),
      user: blocks(
        lines(
          '## 当前任务上下文',
          `- 当前项目：${textOf(context.projectTitle) || '当前项目'}（题材：${textOf(context.projectGenre) || '未指明'}）`,
          field('- 参考作品', context.referenceTitle, '未命名参考作品'),
          field('- 参考作品题材', context.referenceGenre, '未指明'),
          optionalField('- 源文件', context.referenceFileName),
        ),
        lines(
          '## 参考小说原文（节选 / 全文）',
          textOf(context.sourceText) || '（未提供原文文本——请告诉用户需要先提供原文。）',
        ),
        lines('## 项目当前启用 skills', skillsBlock || '（参考 system prompt 顶部的 skill 索引）'),
        lines(
          '## 行动指令',
          '按强制工作流程开始拆解，每完成一个维度立刻保存。全部维度完成，或者快到上下文、token 上限时，用一句话确认并结束。',
        ),
      ),
    })
  },
}

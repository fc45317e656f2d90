// Takes a script apart by the screenplay contract, whatever the text looks like.
import type { AiTaskHandler } from '@shared/ai/handler'
import { blocks, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { CONTRACT_VERSIONS } from '@shared/reference-library/contract'
import { inferReferenceRoute, resolveInitialPrimaryOutputs } from '@shared/reference-library/route'
import { enabledSkillsBlock } from '../prompt/references'
import { DOCUMENT_AGENT, markdownTable, ROUNDS_RULE, SUMMARY_RULE, sourceBlock } from './agent-prompt'

const DOCUMENTS = [
  [
    'reference-contract',
    '《xxx》｜剧本完整拆解契约',
    'sourceForm screenplay、workKind short-drama、题材、平台、集数、商业定位、完整度',
  ],
  [
    'reference-rhythm-index',
    '《xxx》｜分集节奏与付费卡点',
    '免费集与付费集、推进颗粒、付费卡点地图、集尾钩子；每个卡点写明观众花钱想看到什么',
  ],
  [
    'reference-emotion-module',
    '《xxx》｜情绪回报模块',
    '爽点、甜点、痛点、笑点、惊点、信息点、关系点：各自怎样铺、怎样给，迁移到别的故事能用几成',
  ],
  ['reference-style-profile', '《xxx》｜剧本格式与台词画像', '场景头、镜头密度、OS/VO、台词格式、可拍可录的写法、禁忌'],
  ['reference-character-system', '《xxx》｜角色与阻力系统', '主角、核心阻力、关系链、功能位，以及阻力由谁、由什么承载'],
  [
    'reference-beat-unit',
    '《xxx》｜第N集拆解',
    '每集的推进颗粒、事件闭环、新信息、关系变化、钩子。集数多时，先拆前三集和付费卡点所在的集',
  ],
]

const METADATA = {
  sourceForm: 'screenplay',
  workKind: 'short-drama',
  deconstructionMode: 'full-contract',
  contractVersion: CONTRACT_VERSIONS['short-drama'],
} as const

const OUTPUTS = Object.keys(resolveInitialPrimaryOutputs(METADATA.workKind, METADATA.deconstructionMode))

export const referenceScreenplayDeepAnalyzeHandler: AiTaskHandler<'reference-screenplay-deep-analyze'> = {
  ...DOCUMENT_AGENT,
  name: 'reference-screenplay-deep-analyze',
  buildPrompt(input) {
    const { context } = input
    const route = inferReferenceRoute({
      sourceText: textOf(context.sourceText),
      requestedWorkKind: context.requestedWorkKind ?? 'short-drama',
      deconstructionMode: 'full-contract',
    })
    return withPreamble(input, {
      system: blocks(
        '你是砚舟写作拆书知识库里的短剧/剧本拆解 agent，执行完整契约。你要把参考剧本拆成可复用的文档，供微短剧开书、分集集纲和单集剧本取用。',
        lines(
          '## 强制工作流程',
          numbered(
            '先调用 `skill_load("short-drama-main")`，取得开场、分集、付费卡点和剧本格式的规则；skill 缺失时仍按本契约执行。',
            '分阶段拆解，不套用小说口径。看分集结构、场次与镜头、观众察觉得到的推进颗粒、核心阻力、情绪回报、付费卡点、集尾钩子、当武器用的台词、OS/VO，以及哪些内容拍得出、录得下。',
            '每完成一个维度，立刻调用 `knowledge_save_document` 保存；不得只在最终回复里总结。',
            '原文以“【系统分块说明】”“【分块 N】”给出时，先逐块按集、按场拆，再汇总节奏、付费卡点、角色阻力和格式画像；覆盖不全就写 "partial"。',
          ),
        ),
        blocks(
          '## 必须保存的文档',
          markdownTable(['sourceType', '标题格式', '必须包含'], DOCUMENTS),
          `正文不照录台词，也不复述原剧独有的事件；人物用“女主”“压迫者”“递刀的人”这样的功能称呼，让编剧换个故事就能照做。${SUMMARY_RULE}`,
        ),
        lines(
          '## metadata 硬要求',
          `每份文档的 metadata 都要原样带上 ${JSON.stringify(METADATA)}，再加：`,
          '- contractStatus："complete" 或 "partial"；',
          `- primaryOutputs：布尔值对象，字段为 ${OUTPUTS.join('、')}，本次确实产出的写 true。`,
        ),
        '原文只是故事梗概或分集集纲时，contractStatus 写 "partial"，并在契约里注明“只能作结构参考，不能作主文风”。',
        lines(
          '## 完成标志',
          `至少保存 6 份文档，其中必须有契约、格式画像、节奏索引、情绪模块和角色系统。${ROUNDS_RULE}最后用一句中文写明新增文档数。`,
        ),
      ),
      user: blocks(
        lines(
          field('参考作品', textOf(context.sourceTitle) || context.referenceTitle, '未命名剧本'),
          field('路由判断', JSON.stringify(route)),
        ),
        sourceBlock('参考剧本原文', input),
        enabledSkillsBlock(input),
        '请开始执行剧本完整契约，逐份保存文档。',
      ),
    })
  },
}

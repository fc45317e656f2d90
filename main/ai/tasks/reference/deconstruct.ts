// Takes any reference work apart by the contract of its kind: at once, chunk by chunk, or from the chunks' products.
import type { AiTaskHandler } from '@shared/ai/handler'
import { block, blocks, bullets, field, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { isScriptKind, type ReferenceWorkKind } from '@shared/reference-library/contract'
import { inferReferenceRoute, type ReferenceRoute } from '@shared/reference-library/route'
import { enabledSkillsBlock } from '../prompt/references'
import { DOCUMENT_AGENT, ROUNDS_RULE, SUMMARY_RULE, sourceBlock } from './agent-prompt'

interface Contract {
  name: string
  instruction: string
  /** The kinds of document that the contract asks for at least, and what each says. */
  outputs: readonly [sourceType: string, content: string][]
}

const LONG_NOVEL: Contract = {
  name: '长篇小说',
  instruction:
    '按长篇小说完整契约拆解。先加载 `story-long-analyze`。重点看情绪模块、节奏索引、文风、角色系统、设定系统和前三章。',
  outputs: [
    [
      'reference-contract',
      '故事前提（谁，被什么逼到非动不可）、题材、卖点、目标读者、迁移边界：哪些换个壳就能用，哪些离开原作就不成立。',
    ],
    [
      'reference-emotion-module',
      '读者需求（想看谁得到什么）、情绪发动机（压什么，靠什么放）、可复制模块：每个写明触发条件、铺压、兑现动作、余波。',
    ],
    [
      'reference-rhythm-index',
      '关键信息的推进次序与间隔、回报循环（压多久、放多大、放完又欠下什么）、情绪触发点落在哪几章。',
    ],
    ['reference-style-profile', '句长、标点习惯、对白、紧张与松弛怎样交替，以及文风的边界：作者从不怎么写。'],
    ['reference-character-system', '主角、对手、核心配角和他们的关系：各自的功能位、所求、筹码，关系因何改变。'],
    ['reference-setting-system', '世界规则、金手指（给什么、限什么、怎样升级）、势力格局；每条设定生出哪类冲突。'],
    ['reference-beat-unit', '前三章逐章拆解，或各章摘要索引。'],
  ],
}

const SHORT_NOVEL: Contract = {
  name: '短篇小说',
  instruction:
    '按短篇小说完整契约拆解。先加载 `story-short-analyze`。重点看故事核、情节节点、情绪曲线、反转、写作手法和结构计数。',
  outputs: [
    [
      'reference-contract',
      '故事核（一句话）、情绪目标、结构分段、题材判断，并附结构计数：小节数、各节篇幅、反转次数、伏笔与回收各几处。',
    ],
    ['reference-beat-unit', '情节节点：每个节点发生什么，改变了什么，为什么不能与前后对调。'],
    [
      'reference-emotion-module',
      '情绪曲线、爆发点、共鸣点、反转机制：先让读者信什么，线索藏在哪里，揭开之后旧事的含义怎样变。',
    ],
    ['reference-style-profile', '写作手法、句式、视角、信息释放：叙述者知道多少，说出多少。'],
  ],
}

const SCRIPT: Contract = {
  name: '短剧/剧本',
  instruction:
    '按剧本/短剧完整契约拆解。先加载 `short-drama-main`。全程以集、场、镜头和台词为单位，不得套用小说拆书的口径。',
  outputs: [
    ['reference-contract', '剧本概况、题材、平台、集数、商业定位：观众为哪种回报付费。'],
    ['reference-rhythm-index', '逐集节奏、免费集与付费集的分界、付费卡点地图：每个卡点卡在哪件没办完的事上。'],
    ['reference-emotion-module', '情绪回报的颗粒（隔几场给一次，给多大）、付费卡点、集尾钩子的类型与轮换。'],
    ['reference-style-profile', '剧本格式、镜头、台词、OS/VO，哪些写法拍得出、录得下。'],
    ['reference-character-system', '主角、核心阻力、关系链、功能位：谁施压，谁递刀，谁见证。'],
    ['reference-beat-unit', '逐集拆解：开场局面、核心事件、转折、集尾停点。'],
  ],
}

function contractOf(workKind: ReferenceWorkKind): Contract {
  if (isScriptKind(workKind)) return SCRIPT
  return workKind === 'novel-short' ? SHORT_NOVEL : LONG_NOVEL
}

const PASSES: Record<string, string | undefined> = {
  'chunk-pass': '真实分块拆解',
  'aggregate-pass': '分块产物聚合契约',
}
const SINGLE_PASS = '单次完整契约'

const PASS_RULES = numbered(
  `${SINGLE_PASS}（single-pass）：输入是全书或足够的样本。按该类型的最低产物保存最终契约；输入覆盖全书时 contractStatus 写 "complete"，否则写 "partial"。`,
  `${PASSES['chunk-pass']}（chunk-pass）：输入只是全书中真实的一段。只保存这一段的观察和其中的桥段、章节或分集单元，不写全书契约，contractStatus 一律写 "partial"。长篇至少保存 reference-beat-unit、reference-rhythm-index、reference-emotion-module；剧本同样是这三种，另记集尾钩子、付费卡点、场景与镜头格式。文风、角色、设定看得出多少就存多少，作为局部文档。标题和 metadata.documentKey 都要带上 chunkPassIndex 或 chunkStart / chunkEnd，免得各段互相覆盖。`,
  `${PASSES['aggregate-pass']}（aggregate-pass）：输入是多次分块拆解的产物，不是原文。把它们归并成最终契约，优先产出 reference-contract、reference-rhythm-index、reference-emotion-module、reference-style-profile、reference-character-system、reference-setting-system、reference-beat-unit。只有真实分块覆盖全书、关键产物也齐全时才写 "complete"；否则写 "partial"，并列出缺了什么。`,
)

const OUTPUT_MEANINGS: Record<string, string | undefined> = {
  report: '契约总览',
  rhythmIndex: '节奏索引',
  emotionModules: '情绪模块',
  styleProfile: '文风/格式画像',
  characterSystem: '角色/阻力系统',
  settingSystem: '设定系统',
  beatUnits: '桥段/分集单元',
  episodeMap: '覆盖每一集的分集对照',
  structureCounts: '结构计数',
  originalText: '原文已存档',
}

function metadataRule({ sourceForm, workKind, deconstructionMode, contractVersion, primaryOutputs }: ReferenceRoute) {
  const fixed = JSON.stringify({ sourceForm, workKind, deconstructionMode, contractVersion })
  const flags = Object.keys(primaryOutputs).map((output) => `${output}（${OUTPUT_MEANINGS[output]}）`)
  return `每份文档的 metadata 都要原样带上 ${fixed}，再加 contractStatus（"complete" 或 "partial"，同一次拆解前后一致）和 primaryOutputs（布尔值对象，本次确实产出的写 true：${flags.join('、')}）。`
}

function storageRules(route: ReferenceRoute): string {
  return numbered(
    `每完成一个维度，立刻调用 \`knowledge_save_document\` 保存。${SUMMARY_RULE}`,
    '优先使用契约类型：`reference-contract`、`reference-style-profile`、`reference-rhythm-index`、`reference-emotion-module`、`reference-character-system`、`reference-setting-system`、`reference-beat-unit`。标题统一写成“《作品名》｜情绪模块”这样的格式：再拆一次时，同名的文档会被新的替换。',
    '不能只保存旧类型 `reference-summary` / `reference-chunk`；只有 quick-style 轻量入库例外。',
    metadataRule(route),
    '正文抽象成可复用的功能，不带专有名词、原台词，也不复述原作独有的事件顺序。写“谁在什么压力下做了什么，读者因此得到什么”，不写读后感。',
    '原文以“【系统分块说明】”“【分块 N】”分段给出时，先逐块提取节奏、情绪、角色与阻力、设定、格式，再汇总；不得凭第一块或开头判断全书。',
    '系统说明只覆盖部分原文时，在契约文档里写 "partial" 和原因，不得假装已经逐章拆完。',
  )
}

export const referenceDeconstructHandler: AiTaskHandler<'reference-deconstruct'> = {
  ...DOCUMENT_AGENT,
  name: 'reference-deconstruct',
  buildPrompt(input) {
    const { context } = input
    const { requestedWorkKind, deconstructionMode = 'full-contract' } = context
    const route = inferReferenceRoute({
      sourceText: textOf(context.sourceText),
      requestedWorkKind,
      deconstructionMode,
    })
    const passLabel = PASSES[textOf(context.deconstructionPass)] ?? SINGLE_PASS
    return withPreamble(input, {
      system: blocks(
        '你是砚舟写作的统一参考资产拆解入口 agent。你要按路由结果，把一部参考作品拆成知识库里的标准契约文档，供以后开书、列纲和写正文时取用。',
        lines('## 路由结果执行', contractOf(route.workKind).instruction),
        lines('## 通用落库规则', storageRules(route)),
        lines(
          '## 本次执行分块',
          `pass: ${passLabel}`,
          `chunkPassIndex: ${textOf(context.batchIndex)}`,
          `chunkPassCount: ${textOf(context.batchCount)}`,
          `chunkStart: ${textOf(context.chunkStart)}`,
          `chunkEnd: ${textOf(context.chunkEnd)}`,
          `chunkTotal: ${textOf(context.chunkTotal)}`,
          '执行规则：',
          PASS_RULES,
        ),
        blocks(
          '## 各类型最低产物',
          ...[LONG_NOVEL, SHORT_NOVEL, SCRIPT].map(({ name, outputs }) =>
            block(name, bullets(outputs.map(([sourceType, content]) => `\`${sourceType}\`：${content}`))),
          ),
        ),
        `${ROUNDS_RULE}全部保存后，用一句中文收尾，写明路由类型、契约状态和新增文档数。`,
      ),
      user: blocks(
        lines(
          field('参考作品', textOf(context.sourceTitle) || context.referenceTitle, '未命名参考作品'),
          field('源文件', textOf(context.sourceFileName) || context.referenceFileName, '未指定'),
          field('执行分块', passLabel),
          block('路由结果', JSON.stringify(route, null, 2)),
        ),
        sourceBlock('参考作品原文', input),
        enabledSkillsBlock(input),
        '请按路由结果执行完整契约，逐份保存文档。',
      ),
    })
  },
}

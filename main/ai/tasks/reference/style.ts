// The style of a reference work: first chunk by chunk, then what holds across all chunks.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { askInForm, block, blocks, field, JSON_ONLY, lines, requirements } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { ReferenceChunkAnalysis } from '@shared/ai/tasks/reference'
import type { ReferenceWorkAnalysis } from '@shared/knowledge/types'
import { isScriptKind } from '@shared/reference-library/contract'
import { inferReferenceRoute } from '@shared/reference-library/route'
import { asText, scalarText, scalarTextList } from '@shared/values'
import { formatProjectSkillsContext } from '../prompt/references'
import { jsonListField } from '../story/material'

const NOVEL = {
  method: '拆书',
  analyst: '小说拆书',
  work: '小说',
  chunkFocus: '局部风格和桥段作用',
  workGoal: '可复用的仿写规则',
  plotFunction:
    'plotFunction 写这一段在前后情节之间承担什么：铺垫、触发、升级、兑现、转场还是埋线；再说明删掉它，后文会断在哪里。',
  hookDesign:
    'hookDesign 写三处：开头靠什么把人拉住，段尾留下什么没办完的事，读者凭什么翻到下一章。没有设钩子的地方直接写“无”。',
  chunkRules: 'styleRules 给 2 到 4 条这一段里看得见、换个故事也能照做的写法，写成“在什么情形下，怎么写，起什么作用”。',
  plotOutline:
    'plotOutline 用 120 到 220 字写故事骨架：主角缺什么、被什么逼着动、靠什么一层层往上走、每一层的代价和回报怎样换挡。只写结构，不复述剧情。',
  reusableStylePrompt:
    'reusableStylePrompt 用 180 到 320 字写一份可以直接交给写作者的风格模板，依次交代视角与距离、句段长短、对白分寸、情绪怎样落到动作和物件上、信息给到几分、章尾停在哪里。',
}

const DRAMA: typeof NOVEL = {
  method: '剧本拆解',
  analyst: '短剧剧本拆解',
  work: '短剧/剧本',
  chunkFocus: '局部剧本单元、场次和分集桥段作用',
  workGoal: '可复用的剧本格式、分集节奏、场次推进和台词规则',
  plotFunction:
    'plotFunction 写这一段作为场次或分集的功能：它把冲突推到了哪一步，谁因此非动不可；若处在付费点之前，说明它怎样把观众送到卡点上。',
  hookDesign:
    'hookDesign 写四处：开场靠什么抓人，场尾的钩子，集尾的悬念，付费卡点；各自落在哪个动作、哪句台词或哪件物证上。没有的写“无”。',
  chunkRules:
    'styleRules 给 2 到 4 条剧本写法：场景头与动作行的格式、台词的长短和攻防、镜头与场次怎样推进。每条都要换个故事也能照做。',
  plotOutline:
    'plotOutline 用 120 到 220 字写全剧骨架：主角要什么、核心阻力是谁或什么、分集靠什么往前推、每一段落的回报怎样引出更大的阻力。只写结构，不复述剧情。',
  reusableStylePrompt:
    'reusableStylePrompt 用 180 到 320 字写一份可以直接交给编剧的剧本风格模板，依次交代场景头和动作行的写法、台词的长短与口气、OS/VO 用在哪里、开场与集尾钩子怎样设，以及哪些内容拍不出来、不能写。',
}

const EMPTY_CHUNK: ReferenceChunkAnalysis = {
  overview: '',
  sentenceStyle: '',
  dialogueRatio: '',
  pacingControl: '',
  emotionExpression: '',
  plotFunction: '',
  hookDesign: '',
  informationRelease: '',
  characterShift: '',
  tensionCurve: '',
  styleRules: [''],
}

const EMPTY_WORK: ReferenceWorkAnalysis = {
  overview: '',
  sentenceStyle: '',
  dialogueRatio: '',
  pacingControl: '',
  emotionExpression: '',
  narrativePerspective: '',
  styleRules: [''],
  plotOutline: '',
  reusableStylePrompt: '',
  avoidRules: [''],
}

type StyleKind = 'reference-style-chunk' | 'reference-style-analysis'

function wordingFor({ context }: PromptInput<StyleKind>, sourceText: string) {
  const { sourceForm, workKind } = inferReferenceRoute({ sourceText, requestedWorkKind: context.requestedWorkKind })
  return sourceForm === 'screenplay' || isScriptKind(workKind) ? DRAMA : NOVEL
}

function methodSection({ context, skillsBlock }: PromptInput<StyleKind>, method: string, use: string): string {
  const projectSkills = formatProjectSkillsContext(context.projectSkills)
  if (!projectSkills && !skillsBlock) return ''
  return blocks(
    `## ${method}方法论（来自当前项目已启用 skills）`,
    `以下是项目为参考阶段启用的 skills。它们不是硬模板，而是你${use}时的主要观察框架、术语来源和维度顺序；几份说法不一致时融合取舍，不要照抄其中任何一份。`,
    projectSkills,
    projectSkills && skillsBlock && '## 补充命中 Skills',
    skillsBlock,
  )
}

const roleSentence = (analyst: string, template: object) =>
  `你是${analyst}助手。${JSON_ONLY}字段必须包含 ${Object.keys(template).join('、')}。`

function projectAndTitle({ projectTitle, projectGenre, sourceTitle }: PromptInput<StyleKind>['context']): string {
  return lines(
    field('当前项目标题', projectTitle),
    field('当前项目题材', projectGenre),
    field('参考作品标题', sourceTitle),
  )
}

/** Every key of the template: a text where it has one, a list of texts where it has a list. */
function readAnalysis<Analysis extends object>(reply: string, template: Analysis): Analysis {
  const given = extractJsonObject(reply)
  const entries = Object.entries(template).map(([key, empty]) => {
    const value = given[key]
    if (!Array.isArray(empty)) return [key, Array.isArray(value) ? scalarTextList(value).join('；') : scalarText(value)]
    return [key, scalarTextList(Array.isArray(value) ? value : [value])]
  })
  return Object.fromEntries(entries)
}

const STYLE_REPLY = {
  outputType: 'json',
  defaultCapabilities: ['project-skills'],
  texts: textsUnder('overview', 'styleRules', 'reusableStylePrompt'),
  validate: ({ overview }: { overview: string }) => overview !== '',
  describeValidationErrors: () => ['overview 缺失'],
} as const

export const referenceStyleChunkHandler: AiTaskHandler<'reference-style-chunk'> = {
  ...STYLE_REPLY,
  name: 'reference-style-chunk',
  normalize: (reply) => readAnalysis(reply, EMPTY_CHUNK),
  buildPrompt(input) {
    const { context } = input
    const chunkText = asText(context.chunkText)
    const wording = wordingFor(input, chunkText)
    return askInForm(input, EMPTY_CHUNK, {
      system: blocks(
        roleSentence(`${wording.analyst}分块分析`, EMPTY_CHUNK),
        methodSection(input, wording.method, '分析这个分块'),
      ),
      user: blocks(
        `请分析参考${wording.work}的这一个分块，提炼它在${wording.chunkFocus}上的规律。`,
        lines(
          projectAndTitle(context),
          field('分块标签', context.chunkLabel),
          `分块顺序：${scalarText(context.chunkIndex)} / ${scalarText(context.chunkTotal)}`,
          field('分块字数', context.chunkCharacterCount),
          jsonListField('分块局部统计', context.chunkMetrics),
          jsonListField('分块关键词', context.chunkKeywords),
          block('分块正文', chunkText, ''),
        ),
        requirements(
          '只分析这一个分块：没看到的前因后果不猜，也不替全书下结论。每个文本字段一到两句，写看得见的做法和效果，不写“文笔细腻”“节奏紧凑”之类的评语。',
          wording.plotFunction,
          wording.hookDesign,
          'informationRelease 写哪些信息当场给，哪些藏着，哪些有意晚给；读者此刻比人物知道得多还是少。',
          'characterShift 写关系、立场、情绪和上风从哪里移到哪里，由哪件事推动。',
          'tensionCurve 写张力的走势，如“平推”“逐级上升”“骤然加压”“爆发后回落”，并点明转折由什么引起。',
          wording.chunkRules,
          '参考作品受版权保护：不摘录连续的原文，人名、地名和专有设定换成“主角”“对手”“信物”这样的功能称呼。',
          '项目的参考 skills 是观察维度的主要来源，但输出的是融合之后的结论，不是某个 skill 的摘抄。',
        ),
      ),
    })
  },
}

export const referenceStyleAnalysisHandler: AiTaskHandler<'reference-style-analysis'> = {
  ...STYLE_REPLY,
  name: 'reference-style-analysis',
  normalize: (reply) => readAnalysis(reply, EMPTY_WORK),
  buildPrompt(input) {
    const { context } = input
    const excerpt = asText(context.sourceExcerpt)
    const sample = asText(context.analysisSample)
    const summaries = asText(context.chunkSummaries)
    const wording = wordingFor(input, lines(excerpt, sample, summaries))
    return askInForm(input, EMPTY_WORK, {
      system: blocks(
        roleSentence(`${wording.analyst}分析`, EMPTY_WORK),
        methodSection(input, wording.method, '归纳全局规则'),
      ),
      user: blocks(
        `请把参考${wording.work}的全局统计和分块分析结果，归纳成${wording.workGoal}。`,
        lines(
          projectAndTitle(context),
          field('参考文件类型', context.sourceFileType),
          field('参考作品字数', context.sourceCharacterCount),
          field('参考作品章节数', context.sourceChapterCount),
          jsonListField('全局统计', context.styleMetrics),
          jsonListField('全局关键词', context.topKeywords),
        ),
        block('开篇摘录', excerpt, ''),
        block('全书/全剧抽样', sample, ''),
        block('分块分析结果', summaries, ''),
        requirements(
          '目标是跨分块都成立的风格骨架：只在一处出现的写法不算规律；分块结论互相矛盾时，写清各自在什么情形下成立。overview 等没有注明字数的字段各写一到两句。',
          'styleRules 给 4 到 6 条能照着执行的风格规则，写成“在什么情形下，怎么写”，不写评语。',
          wording.plotOutline,
          wording.reusableStylePrompt,
          'avoidRules 给 3 到 5 条要避开的：既有这种写法用过头会出的毛病，也有不能照搬的专有设定和标志性桥段。',
          '项目的参考 skills 是归纳维度的主要来源，几份要融合成一套说法，不逐份罗列。',
          '全部使用简体中文；不引用原文句子，不出现原作的人名、地名和专有名词。',
        ),
      ),
    })
  },
}

// The contract under which an episode is written, repaired and audited.
import { formatProjectConstraints } from '@shared/ai/constraint-lines'
import { block, blocks, field, lines, optionalBlock, targetWordCountOf, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET } from '@shared/outline/word-targets'
import { formatCharacterRelationships, formatCharacters, UNTOLD_TRUTHS_RULE } from '../prompt/cast'
import { formatAdaptation, formatCurrentOutlineItem, OTHER_LANGUAGE_RULE, STORY_END_RULE } from '../prompt/story'
import { formatEpisodeHandoff, formatNextEpisodeBoundary, formatStyleKnobs } from './episode-blocks'
import { collectLockedOutlineDialogues, formatLockedOutlineDialogues } from './locked-dialogues'

export interface ShortDramaWritingSpec {
  outputContract: string
  storyContract: string
  voiceContract: string
  styleKnobs: string
}

interface WritingSpecOptions {
  targetWordCount?: string
  mode?: 'domestic' | 'overseas'
  outlineAdherenceMode?: 'strict' | 'creative'
  /** An audit judges delivered text, and is lenient about notation. */
  purpose?: 'audit' | 'repair'
}

const AUDIT_TOLERANCE =
  '已交付正文的格式容差：可以没有“第N集：标题”一行；“N-1 日/夜 内/外 地点”和“N-1 地点 日/夜 内/外”都是合法场景头；不得因为缺少标题、场号的写法，或地点、日夜、内外的先后顺序提出问题。只有场次无法识别、缺失、重复或互相冲突，集号错误，正文不完整，才算格式问题。'

function compileOutputContract(context: AiTaskContext, options: WritingSpecOptions): string {
  const target =
    textOf(options.targetWordCount) || targetWordCountOf(context) || DEFAULT_SHORT_DRAMA_CHAPTER_WORD_TARGET
  const mode = options.mode ?? (textOf(context.dramaMode) || 'domestic')
  return lines(
    '【格式硬规则：最高优先级】',
    `输出模式：${mode}；输出语言：简体中文；目标字数：${target} 字，允许 ±25%。`,
    OTHER_LANGUAGE_RULE,
    '只输出一集完整的微短剧剧本，不要解释、分析、Markdown 代码块、创作说明、审计报告或总结。',
    '必须包含：“第N集：集标题”、“N-1 日或夜 内或外 地点”（场景头：集号-场号、日夜、内外、地点）、“人物：人物列表”、“△ 可拍动作行”和台词行。',
    options.purpose === 'audit' && AUDIT_TOLERANCE,
    '正式台词一律写成“角色名（状态）：台词”，禁止不带状态的“角色名：台词”。',
    '内心独白和画外音写成“角色名（状态）OS：台词”和“角色名（状态）VO：台词”，禁止“角色名OS：台词”或“VO：台词”。',
    '单段连续台词按有效字数计（角色名、状态括号、OS/VO、空格和标点不计）：通常不超过 30 字；31 到 45 字是观察区，只有同时出现信息堆叠、重复或拖沓念白时才改；46 字起优先精简；71 字起必须拆成几个表演节拍，由动作、停顿或对方的反应来承接。一轮解释不得把背景、动机、关系、结论和下一步计划一口气说完。',
    '括号里的状态必须能演、能拍，例如“压低声”“冷着脸”“攥紧欠条”“挡在门口”，不要写抽象的心理词。',
    '每集 2 到 4 场；每场都靠“△ 可拍动作行”往前推进，保留 △ 符号，不要使用“△镜1.”“镜1.”“镜2.”这类编号分镜。',
    '场面描写只写镜头看得见、话筒收得到的内容。',
    '心理、判断和背景交代要改成带状态的 OS/VO 或可拍的动作，不得混在普通动作行里。',
    '不要写小说式的引号对白；不要出现“【本集钩子】”“【下集预告】”“End Hook”“Next”这些标签。',
    '作者为本集明说的篇幅、场数和旁白方式照他的来；他要求一字不改的词句（广告语、歌词、口号）照抄，不拆、不改写。',
  )
}

const ADHERENCE = {
  strict: {
    label: '严格按集纲',
    rule: '当前分集集纲是第一事实来源：主事件、事件顺序、因果链、关系变化、信息揭示和结尾状态都不得改写。',
  },
  creative: {
    label: '主要方向',
    rule: '当前分集集纲仍是主要方向：只能补充动作、过场和台词，而且不得违反任何项目硬约束。',
  },
}

const CAUSALITY_RULES = lines(
  '高强度阻力必须有可信链：抢夺、夺权、举报、背叛、绑架、封锁、陷害、毁约这类决定性行为，需要与行为强度相称的具体标的价值、当下的触发点、动手的资格、成本与收益、被排除的其他办法、升级的临界点，以及让主角脱不了身的条件。只有贪婪、眼红、嫉妒或单纯的坏，不足以构成动机。',
  '因果要演出来，不要靠独白讲出来：优先用前置动作、试探、索要、借规则施压、主角拒绝、筹码加码连成一条可拍的链。隐藏的反派可以晚些再揭开全部原因，但当下要留下事后能回溯的异常证据。',
  '只能用集纲、前文、人物关系或项目资料里已经确定的事实来补全这条链；没有依据时，把高强度行为降为试探或施压，不得临时编造遗嘱、债务、宝物价值、血缘秘密或政策补偿。',
  '不得新增会改变集纲走向的事件、反转、关系或结局，也不得提前进入下一集的主事件。',
)

function compileStoryContract(context: AiTaskContext, options: WritingSpecOptions): string {
  const mode = options.outlineAdherenceMode ?? (context.outlineAdherenceMode === 'creative' ? 'creative' : 'strict')
  return lines(
    `【分集事实：${ADHERENCE[mode].label}】`,
    ADHERENCE[mode].rule,
    '规则冲突时的优先级：格式硬规则 > 分集事实 > 角色声线 > 本集写作目标 > 风格指纹 > 普通参考。',
    '风格指纹不是可有可无的规则：只要不动格式、事实和声线，台词密度、句长节奏、动作颗粒度、OS/VO 倾向和禁用句式都要严格按它执行。',
    '分集事实内部的优先级：当前分集集纲 > 当前绑定分集大纲 > 下一集边界 > 上一集实际正文参考 > 项目硬约束/资料。',
    field('当前分集标题', context.chapterTitle, '未指定'),
    field('当前分集集纲', context.chapterSummary, '暂无'),
    optionalBlock('当前绑定分集大纲', formatCurrentOutlineItem(context.currentOutlineItem)),
    formatEpisodeHandoff(context.previousEpisodeHandoff),
    formatNextEpisodeBoundary(context.nextEpisodeBoundary),
    optionalBlock('集纲锁定台词', formatLockedOutlineDialogues(collectLockedOutlineDialogues(context))),
    optionalBlock('项目硬约束/参考', formatProjectConstraints(context.knowledgeDocuments, 'tagged')),
    formatAdaptation(context),
    CAUSALITY_RULES,
    textOf(context.workForm) && field('作品形式', context.workForm),
    STORY_END_RULE,
  )
}

function compileVoiceContract({ characters, characterRelationships }: AiTaskContext): string {
  return lines(
    '【角色声线】',
    '角色声线高于风格指纹：每句台词都要符合人设、此刻在关系里的强弱、眼下的利害和情绪外露的程度。',
    '集纲锁定台词可以调整措辞、配上动作，但它的信息、情绪、攻击性、关系动作和转折作用必须保留；其中只是名称或引用的词语，不必硬写成台词。',
    '一句话如果换个角色也能说，就改成只有这个人才会用的说法。',
    UNTOLD_TRUTHS_RULE,
    block('相关角色', formatCharacters(characters)),
    block('角色关系', formatCharacterRelationships(characterRelationships, characters)),
  )
}

export function compileShortDramaWritingSpec(
  context: AiTaskContext,
  options: WritingSpecOptions = {},
): ShortDramaWritingSpec {
  return {
    outputContract: compileOutputContract(context, options),
    storyContract: compileStoryContract(context, options),
    voiceContract: compileVoiceContract(context),
    styleKnobs: formatStyleKnobs(context.referenceStyleContext),
  }
}

export function formatCompiledShortDramaWritingSpec(spec: ShortDramaWritingSpec): string {
  return blocks(spec.outputContract, spec.storyContract, spec.voiceContract, spec.styleKnobs)
}

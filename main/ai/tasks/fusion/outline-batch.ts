// The outlines of several episodes of one group, so that they are planned as one stretch.
import { extractJsonList, extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { block, blocks, field, isOverseasMode, lines, numbered, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import type { FusionEpisodeOutline } from '@shared/fusion/types'
import { asList, finiteNumber, recordList, scalarText } from '@shared/values'
import { mergedSelfNote } from '../prompt/story'
import { episodesIn, parseEpisodeRows, parseHeadedEpisodes, readDialogueAnchor, readOutline } from './outline-reply'
import {
  continuityRule,
  evidenceRule,
  finaleRule,
  isFaithful,
  isNovel,
  KEEP_FUNCTION,
  listText,
  modeRule,
  projectRules,
  recordText,
  settledBlocks,
  skillsLine,
  unitOf,
  writtenBlocks,
} from './wording'

const TASK = 'short-drama-fusion-outline-batch'
type Input = PromptInput<typeof TASK>

const FAITHFUL_ROLE =
  '你是忠实改编总编辑，负责把一部长篇网文连续地改成集纲。只返回 JSON。已确认的人物、世界规则和主要事件全部保留，沿着每集分配一集接一集地写：不改人名，不跳过已确认的关键事件，不把后面的事提前演完；台词只许改短。'

const NOVEL_ROLE =
  '你是长篇小说融合总编辑。只返回 JSON。你把多部参考作品的情节功能转译成一部连贯的原创长篇：不得照搬人名、设定名、台词、标志性场面和具体事件。只按长篇章纲的规则写，不出现短剧的集、分镜、场景头、OS/VO 或拍摄说明。'

const DRAMA_ROLE =
  '你是短剧融合总编辑。只返回 JSON。你把多部参考作品的情节功能转译成一部连贯、原创、拍得出来的短剧，不得沿用参考作品的人名、设定名、台词和具体事件。所有可读字段一律使用简体中文，海外平台的项目也一样。'

const CONTINUITY_DEMAND =
  '本批必须承认已应用正文里的事件、人物状态和关系变化，从那里接着写；不得把已经发生的事当作没有发生。'

const sameNumbers = (unit: string) =>
  `episodes 里恰好是“本批必须生成”列出的 episodeNumber，不多不少，按顺序排列；不合并，也不拆分任何一${unit}。`

const NOVEL_RULES = [
  sameNumbers('章'),
  '每章围绕一个核心事件组织。没有分到素材的章节承担过渡、加压、铺垫或兑现，不得留空；不要每章都机械地反转一次。',
  '每章 summary 700-1200 个中文字，写清承接的状态、目标与动机、3-6 个场景或行动节点、步步加码的阻力、关键选择、信息与关系的变化、情绪落点、伏笔和章末钩子，因果分明。',
  'title 写成“第N章：中文标题”，wordTarget 是 2000-4000 之间的纯数字字符串，conflict、summary 和 continuityLedger 使用简体中文。',
  '相邻两章首尾相接，每十章形成一个小阶段：起势、加码、兑现。不设付费卡点，不写可拍动作和 OS/VO，也不要把每章写成自成一体的单集故事。',
  'continuityLedger 400-800 个中文字，更新到本批最后一章：人物的目标和状态、关系、世界规则、关键资源、时间线、已埋和待收的伏笔，以及后文不得违背的硬连续性。',
]

function dramaRules(isOverseas: boolean): string[] {
  return [
    sameNumbers('集'),
    '每集只演一个主事件。没有分到素材的集承接上集结果、加压或兑现，不得留空，也不写成回忆和过场。',
    isOverseas
      ? '每集 summary 450-700 个中文字：强钩子开场，冲突来得快，身份和欲望说得直白，按付费点安排节奏，让观众最想看的那次兑现停在眼前。'
      : '每集 summary 600-900 个中文字，写清开场处境、主角目标、3-6 个动作节点、关键台词或 OS/VO 提示、关系或筹码的变化、反转，以及带进下一集的压力。相邻两集不用同一种受辱、误会或反转。',
    'title 写成“第N集：中文标题”，wordTarget 是纯数字字符串，所有文字使用简体中文。conflict 用一句话写谁要什么、被谁拦住；endingHook 写停在哪个动作或哪句话上。',
    'continuityLedger 300-600 个中文字，更新到本批最后一集：现有人物的状态、关系、关键资源、还没兑现的钩子，以及后文不得违背的硬连续性。',
  ]
}

const FAITHFUL_LINES = '台词优先选用原书原句，新写的标 "adapted"。'

const ANCHOR_RULE =
  'dialogueAnchors 每条写成 {"speaker":"","text":"","mode":"original 或 adapted","sourceChapterId":""}；mode 为 original 的必须逐字出自给定证据，并写明出处的 chapterId。'

const TONE_RULE = `整批保持同一种气质、情绪底色、冲突温度、台词方式和节奏，有“全书基调约束”时以它为准；${KEEP_FUNCTION}`

function replyTemplate(context: Input['context']) {
  const episode = {
    episodeNumber: 1,
    title: '',
    wordTarget: isNovel(context) ? '3000' : '1000',
    conflict: '',
    summary: '',
    endingHook: '',
    sourceEvidenceRefs: [],
    dialogueAnchors: [],
  }
  return { episodes: [episode], continuityLedger: '' }
}

function buildPrompt(input: Input) {
  const { context } = input
  const unit = unitOf(context)
  const fusionRole = isNovel(context) ? NOVEL_ROLE : DRAMA_ROLE
  const mode = [
    modeRule(context, '长篇小说：单章推进，跨章因果，人物弧线、伏笔和阶段性的兑现'),
    `阶段契约=${listText(context.adaptationStageContract)}`,
    `每${unit}分配=${listText(context.groupAllocations)}`,
    `关系账本=${listText(context.adaptationRelationshipLedger)}`,
  ].join('；')
  const rules = isNovel(context) ? NOVEL_RULES : dramaRules(isOverseasMode(context.dramaMode))
  const form = replyTemplate(context)
  const isFirst = asList(context.previousEpisodes).length === 0

  return withPreamble(input, {
    system: blocks(isFaithful(context) ? FAITHFUL_ROLE : fusionRole, continuityRule(context, CONTINUITY_DEMAND)),
    user: blocks(
      lines(
        field('目标平台', context.targetPlatform),
        field('模式', mode),
        field(`本批必须生成 ${asList(context.episodes).length} ${unit}`, listText(context.episodes)),
        field(`十${unit}级素材`, listText(context.groupSources)),
        field(`前序已完成${unit}纲/正文`, listText(context.previousEpisodes)),
        asList(context.finishedEpisodes).length > 0 &&
          field(`已有的${unit}纲（保持不变，本批要与它们前后接上）`, listText(context.finishedEpisodes)),
        field('后续素材概览', listText(context.futureSources)),
        field('本批原书章节范围', listText(context.sourceChapterRanges)),
        field('本批原书证据', listText(context.sourceEvidence)),
        field('本批可用原书台词', listText(context.sourceDialogueQuotes)),
        field('角色合并账本', listText(context.characterMergeLedger)),
        field('禁止重新出现的角色', listText(context.forbiddenCharacters)),
        mergedSelfNote(context),
        field(
          '连续性账本',
          context.continuityLedger,
          `暂无。${isFirst ? '第一批需要建立原创主角、核心阻力和主线承诺。' : ''}`,
        ),
        field('全书基调约束', recordText(context.adaptationToneProfile)),
        field('项目全局要求', context.globalInstruction),
        field('用户要求', context.userPrompt, `连续完成本批${unit}纲。`),
        projectRules(context),
        skillsLine(input),
      ),
      settledBlocks(context),
      writtenBlocks(context),
      block('要求', numbered(...rules)),
      finaleRule(context, finiteNumber(recordList(context.episodes).at(-1)?.episodeNumber) ?? 1),
      lines(evidenceRule(context), isFaithful(context) && FAITHFUL_LINES, ANCHOR_RULE, TONE_RULE),
      `返回：${JSON.stringify(form)}`,
    ),
    form,
  })
}

/** Some models count the outlines of a request from 1, or not at all. */
function withAskedNumbers(episodes: FusionEpisodeOutline[], { context }: Input): FusionEpisodeOutline[] {
  const asked = recordList(context.episodes).map(({ episodeNumber }) => finiteNumber(episodeNumber) ?? 0)
  const countsAnew = [0, 1].some((step) => episodes.every(({ episodeNumber }, at) => episodeNumber === step * (at + 1)))
  if (!countsAnew || episodes.length > asked.length) return episodes
  return episodes.map((episode, at) => ({ ...episode, episodeNumber: asked[at] ?? episode.episodeNumber }))
}

/** Some models write the outlines below each other or as a table instead of as JSON. */
function readReply(reply: string) {
  if (!reply.includes('{')) {
    const read = [parseHeadedEpisodes, parseEpisodeRows].map((parse) => parse(reply))
    const found = read.find(({ episodes }) => episodes.length > 0)
    if (found) return found
  }
  const record = extractJsonObject(reply)
  return {
    episodes: episodesIn(record, recordList(extractJsonList(reply, 'episodes'))),
    continuityLedger: scalarText(record.continuityLedger),
  }
}

export const outlineBatchHandler: AiTaskHandler<typeof TASK> = {
  name: TASK,
  outputType: 'json',
  defaultCapabilities: ['outline', 'characters', 'relations', 'project-skills'],
  buildPrompt,
  normalize(reply) {
    const { episodes, continuityLedger } = readReply(reply)
    return {
      episodes: episodes
        .map((episode) => readOutline(episode, (anchors) => recordList(anchors).map(readDialogueAnchor)))
        .map((episode) => ({ ...episode, wordTarget: episode.wordTarget || '1000' })),
      continuityLedger,
    }
  },
  finalizeWithInput: (result, input) => ({ ...result, episodes: withAskedNumbers(result.episodes, input) }),
  texts: textsUnder('conflict', 'summary', 'continuityLedger'),
  validate: ({ episodes }) => episodes.length > 0,
  describeValidationErrors: () => ['episodes 不能为空'],
}

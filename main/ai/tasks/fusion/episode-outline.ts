// The outline of one episode, or of one chapter. The model answers in labelled text: that costs less than JSON and
// never breaks.
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { block, blocks, field, isOverseasMode, lines, numbered, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { firstClause, lastSentence } from '@shared/text/clauses'
import { finiteNumber, isRecord, recordList } from '@shared/values'
import { mergedSelfNote } from '../prompt/story'
import { parseDialogueAnchors, parseLooseFusionEpisode, readOutline } from './outline-reply'
import {
  continuityRule,
  episodeLabel,
  evidenceRule,
  finaleRule,
  isFaithful,
  isNovel,
  KEEP_FUNCTION,
  listText,
  logPromptSize,
  modeRule,
  projectRules,
  recordText,
  settledBlocks,
  skillsLine,
  unitOf,
  writtenBlocks,
} from './wording'

const TASK = 'short-drama-fusion-episode'
type Input = PromptInput<typeof TASK>

const FAITHFUL_ROLE =
  '你是忠实改编编辑，做过多部由长篇网文改成的短剧。你的工作是取舍和压缩，不是重写：已确认的人物、世界规则和主要事件全部保留，把原书章节压成前后相接的集纲。不改任何人名，不调换因果，不替原作“升级”剧情；台词只许改短、改得能说出口，意思和说话人的位置不变。'

const NOVEL_ROLE =
  '你是长篇小说融合编辑。参考作品只提供结构功能：这一段怎样蓄势、在哪里反转、让读者得到什么。你把这些功能重新组织成一部连贯的原创长篇。不得沿用参考作品的人名、设定名、台词、标志性场面和具体事件；也不要写成短剧集纲、分镜、场景头或可拍动作清单。'

const DRAMA_ROLE =
  '你是短剧融合编辑，清楚观众在哪一秒划走。参考作品只提供结构功能：谁压住谁、凭什么翻盘、情绪在哪里兑现。你用这些功能写一个全新的原创故事，不得沿用参考作品的人名、设定名、台词和具体事件。所有可读字段一律使用简体中文，海外平台的项目也一样。'

const CONTINUITY_DEMAND =
  '快照里已经完成的事件、人物状态和关系变化都算发生过：不得无故重置，不得让已解决的事再来一遍，也不得跳过还悬着的钩子。'

const NOVEL_RULES = [
  '本章围绕一个核心事件展开，但不必每章机械地安排一次高潮：铺垫、周旋和余波都可以是核心事件，只要局面因此改变。章纲依次写清：承接的状态，人物的目标与动机，3-6 个场景或行动节点，步步加码的阻力，关键选择，新信息，情绪变化，埋下的伏笔，章末钩子。',
  '【章纲】700-1200 个中文字，每一步都说明因果——因为什么，所以怎样；不用“经过一番周折”带过。',
  '标题写成“第N章：中文标题”，全部文字使用简体中文。需要给出本章字数时只写 2000-4000 之间的纯数字。',
  '本章没有分到素材时，写承接、加压或兑现前文的一章，不留占位，也不新造会冲断主线的设定。',
  '核心冲突 120-240 字，章末钩子 60-120 字，连续性账本 250-400 字，全部回复不超过 2200 个中文字。',
]

function dramaRules(isOverseas: boolean): string[] {
  const summaryRule = isOverseas
    ? '【集纲】450-700 个中文字，按海外平台的节奏写：开场三秒内有冲突，身份和欲望说得直白，反转来得早，停在付费点上。'
    : '【集纲】600-900 个中文字，写成高密度的叙事集纲：连续的剧情段落，拿来就能改成剧本，不是提要。'
  return [
    `本集只演一个主事件：主角有明确的目标，用 3-6 个看得见的动作推进，信息或关系发生一次回不去的变化，经过一次反转，把压力带进下一集。${summaryRule}`,
    '标题写成“第N集：中文标题”。需要给出本集字数时只写纯数字。',
    '本集没有分到素材时，承接上一集的结果、为下一集的素材铺路，写成有目标、有阻力的一集，不写占位和回忆。',
    '核心冲突 80-150 字：谁要什么，被谁用什么拦住。结尾钩子 40-80 字：停在哪个动作或哪句话上，不写“敬请期待”。',
    '连续性账本 120-220 字：人物此刻在哪、关系变成怎样、东西在谁手里、哪些钩子还没兑现。全部回复不超过 1500 个中文字，写够即停。',
  ]
}

const ANCHOR_RULE =
  '台词锚点最多两条。标“原文”的必须逐字出自“可用原书台词”或原书证据；自己写的、改过一个字的，都标“改编”。'

const TONE_RULE = `写完后对照“全书基调约束”检查冲突温度、情绪底色、台词方式和节奏；${KEEP_FUNCTION}`

function replyForm(unit: string): string {
  return lines(
    '不要 JSON，不要代码块。按下面的标签依次输出，标签独占一行，内容写在它下面，可以多行：',
    '【标题】',
    '【核心冲突】',
    `【${unit}纲】`,
    '【结尾钩子】',
    '【连续性账本】',
    '【台词锚点】',
    '台词锚点一行一条，写成“原文｜说话人｜台词”或“改编｜说话人｜台词”。',
  )
}

function buildPrompt(input: Input) {
  const { context } = input
  const unit = unitOf(context)
  const role = isNovel(context) ? NOVEL_ROLE : DRAMA_ROLE
  const rules = isNovel(context) ? NOVEL_RULES : dramaRules(isOverseasMode(context.dramaMode))
  const number = finiteNumber(context.episodeNumber) ?? 1
  const isFirst = !recordList(context.neighborEpisodes).some((each) => Number(each.episodeNumber) < number)
  const mode = modeRule(context, '长篇小说：章节承载连续的叙事、人物弧线、伏笔和阶段性的兑现')

  const prompt = withPreamble(input, {
    system: blocks(isFaithful(context) ? FAITHFUL_ROLE : role, continuityRule(context, CONTINUITY_DEMAND)),
    user: blocks(
      lines(
        field('目标平台', context.targetPlatform),
        field('模式', mode),
        field(`目标${unit}`, episodeLabel(context, number)),
        field(`所属十${unit}素材`, listText(context.groupSources)),
        field(`本${unit}素材`, listText(context.episodeSources)),
        field('本集素材分配', recordText(context.groupAllocation)),
        field('原书章节范围', listText(context.sourceChapterRanges)),
        field('本集原书证据', listText(context.sourceEvidence)),
        field('可用原书台词', listText(context.sourceDialogueQuotes)),
        field('阶段契约', listText(context.adaptationStageContract)),
        field('人物关系账本', listText(context.adaptationRelationshipLedger)),
        field('角色合并账本', listText(context.characterMergeLedger)),
        field('禁止重新出现的角色', listText(context.forbiddenCharacters)),
        mergedSelfNote(context),
        field(`相邻${unit}状态/素材`, listText(context.neighborEpisodes)),
        field('已形成的连续性账本', context.continuityLedger, isFirst ? `暂无，由本${unit}建立主线。` : '暂无'),
        field('全书基调约束', recordText(context.adaptationToneProfile)),
        field('项目全局要求', context.globalInstruction),
        field(`现有${unit}纲`, recordText(context.currentDraft)),
        field(
          '用户修改要求',
          context.userPrompt,
          isFaithful(context) ? '保持原作主线并完成忠实改编。' : '保持连续性并完成原创融合。',
        ),
        projectRules(context),
        skillsLine(input),
      ),
      settledBlocks(context),
      writtenBlocks(context),
      block('要求', numbered(...rules)),
      finaleRule(context, number),
      lines(evidenceRule(context), ANCHOR_RULE, isRecord(context.adaptationToneProfile) && TONE_RULE),
      replyForm(unit),
    ),
  })
  logPromptSize('outline', context.episodeNumber, { systemChars: prompt.system.length, userChars: prompt.user.length })
  return prompt
}

export const episodeOutlineHandler: AiTaskHandler<typeof TASK> = {
  name: TASK,
  outputType: 'text',
  repairOnValidationFailure: false,
  defaultCapabilities: ['outline', 'characters', 'relations', 'project-skills'],
  buildPrompt,
  normalize(reply) {
    const { episode, continuityLedger } = parseLooseFusionEpisode(reply)
    return { episode: readOutline(episode, parseDialogueAnchors), continuityLedger }
  },
  finalizeWithInput({ episode, continuityLedger }, { context }) {
    const episodeNumber = Math.max(1, finiteNumber(context.episodeNumber) || episode.episodeNumber || 1)
    const label = episodeLabel(context, episodeNumber)
    const { summary } = episode
    const endingHook = episode.endingHook || lastSentence(summary)
    const ledger = lines(`${label}完成：${summary.slice(0, 700)}`, endingHook && `待承接：${endingHook}`)
    return {
      episode: {
        ...episode,
        episodeNumber,
        title: episode.title || `${label}：未命名`,
        conflict: episode.conflict || firstClause(summary),
        endingHook,
        wordTarget: textOf(episode.wordTarget) || (isNovel(context) ? '3000' : '1000'),
      },
      continuityLedger: continuityLedger || ledger,
    }
  },
  texts: textsUnder('conflict', 'summary', 'continuityLedger'),
  // Without a summary the studio says so itself.
  validate: ({ episode }) => episode.summary !== '',
}

// Derives the opening material of a project backwards, from the outlines that its author has confirmed.
import { extractJsonObject } from '@shared/ai/extract-json'
import type { AiTaskHandler, PromptInput } from '@shared/ai/handler'
import { blocks, field, lines, replyFormat, textOf, withPreamble } from '@shared/ai/prompt-layout'
import { textsUnder } from '@shared/ai/reply-checks'
import { FORM_RULE } from '@shared/characters/asked-form'
import { REVERSE_FORMS, readReversePayload } from '@shared/fusion/reverse-forms'
import type { FusionReverseStageId } from '@shared/fusion/types'
import { asRecord, scalarText } from '@shared/values'
import { isNovel, listText, skillsLine, unitOf } from './wording'

const TASK = 'short-drama-fusion-reverse'
type Input = PromptInput<typeof TASK>

/** Each asks for the members that are written into the project, and for no other. They serve novels and dramas. */
export const stageRequirements: Record<FusionReverseStageId, string> = {
  story: lines(
    'payload 写五个字段，都是一段连贯的文字：',
    'synopsis：完整的故事梗概，300-500 字，按时间顺序写主角从什么处境出发、经过哪几次关键转折、停在哪里，并点出每次转折在第几集或第几章；写结局，不留悬念。',
    'premise：一句话前提，40 字以内，说清谁、要什么、为什么难。',
    'coreConflict：贯穿始终的核心冲突：主角与谁争什么，双方各凭什么，为什么谁也退不了。',
    'emotionCurve：分段写情绪怎样起落，每一段从哪里到哪里、压在什么事上、在何处兑现。',
    'endingLogic：结局凭什么成立：由哪些前面的选择和证据推出来，哪些承诺在这里兑现；大纲还没有写到结局时，如实写明停在哪里、还欠什么。',
  ),
  characters: lines(
    'payload 写两个列表：',
    `characters：每人写 name、role、description、tags、form。只收在大纲里出场并推动过剧情的人，主角排在最前；名字与大纲完全一致，同一个人的别称不另立一条。role 写剧情功能位，如“主角”“压迫者”“盟友”“背叛者”；description 150-250 字，写身份、想要什么、怕什么、怎样行事、说话的习惯，以及从开头到结尾变成了怎样；tags 给 3-5 个短词。${FORM_RULE}`,
    'relationships：每条写 fromName、toName、type、description、intensity。两端都必须是 characters 里的 name；description 写关系怎样开始、因哪件事改变、现在如何；intensity 取 0 到 100，表示这段关系对剧情的牵动有多大，敌对的关系也可以很高。',
  ),
  world: lines(
    'payload 写两个列表：',
    'worldviewEntries：每条写 type、title、content。只收大纲已经用到、正文必须遵守的东西：主要场所、行业或家族的规矩、权力从哪里来、关键道具、时间线。content 写清规则本身、谁能用、违反了付出什么代价。',
    'organizations：每个写 name、type、description、motto。只收在剧情里出过手的家族、公司或势力；description 写它要什么、由谁说了算、与主角是什么关系；大纲里没有口号的，motto 留空。',
    '现代生活的常识不必写；没有可收的就返回空列表。',
  ),
  positioning: lines(
    'payload 写一个字段 genre：这部作品的题材，写成受众会去找的叫法，如“都市逆袭”“古言宅斗”，至多两个并列，用“/”隔开，合计不超过 12 个字。',
    '按实际写了什么来定，不按开头的噱头定：看哪一类冲突占的篇幅最多，几次大的兑现给的是哪一种情绪。',
  ),
  title: lines(
    'payload 写一个字段 selectedTitle：最终选定的作品名，不带书名号，不加副题，4-12 个字。',
    '先在心里拟出几个不同方向的名字——身份反差、核心动作、关键物件、主角的一句话——再选出最好的一个。它要让没看过的人立刻知道谁处在什么局面里，读起来顺口，与作品的气质一致；不剧透结局，不用来源作品的名字，也不用谁都能用的套话。',
  ),
  audit: lines(
    'payload 写一个字段和三个列表。每一条都指明是第几集或第几章，问题写具体，建议写到能直接动手改：',
    'summary：三句话以内，说清最该先改的是什么。',
    'continuity：前后对不上的地方，每条写 episodes（序号列表）、problem、suggestion。查人物知道得太早或忘了已经知道的事、关系无故重置、死去或离开的人再次出现、道具和时间对不上、已解决的事又发生一遍。',
    'openThreads：开了头却没有收的钩子，每条写 openedIn（序号）、thread、suggestion（在哪里用什么方式收）。已经兑现的不列。',
    'pacing：逐集或逐章看节奏，只列有问题的，每条写 episodes、problem、suggestion。查一次挤进两件大事、连续受压而没有兑现、没有主事件、重复的反转、结尾没有把压力带下去。',
    '没有问题的列表返回空列表，不为凑数挑刺。',
  ),
}

const NOVEL_WORLD =
  'payload 写两个列表：worldviewEntries（每条写 type、title、content）和 organizations（每个写 name、type、description、motto）。只提炼章纲已经确立的世界规则、社会结构、力量的上限、势力和代价，不补写章纲里没有的事实。'

const ROLE =
  '你是反推开书编辑。作者先有了已确认的全部大纲，你从大纲里倒推出这部作品的开书资料。只能依据已确认的大纲得出结论：大纲没有支持的，不用常见套路补齐，宁可少写。已确认的前序资料是定论，人名和说法与它保持一致。只返回 JSON；payload 里的每一个值都使用简体中文，海外平台的项目也一样。'

const NOVEL_ROLE =
  '这是长篇小说：按长篇的规则归纳主线、人物弧线、世界规则、伏笔和阶段结构，不套用短剧的制作、付费和可拍性规则。'

const isStage = (stage: string): stage is FusionReverseStageId => Object.hasOwn(stageRequirements, stage)

const stageOf = ({ context }: Input): string => textOf(context.stage) || 'story'

/** The stage whose requirements and form are meant. */
function knownStageOf(input: Input): FusionReverseStageId {
  const stage = stageOf(input)
  return isStage(stage) ? stage : 'story'
}

function requirementOf(input: Input): string {
  const stage = knownStageOf(input)
  return stage === 'world' && isNovel(input.context) ? NOVEL_WORLD : stageRequirements[stage]
}

function buildPrompt(input: Input) {
  const { context } = input
  const stage = stageOf(input)
  const work = isNovel(context) ? '书' : '剧'
  const form = { stage, payload: REVERSE_FORMS[knownStageOf(input)] }
  return withPreamble(input, {
    system: lines(ROLE, isNovel(context) && NOVEL_ROLE),
    user: blocks(
      lines(
        field('作品类型', isNovel(context) ? '长篇小说' : '微短剧'),
        field('反推阶段', stage),
        field('目标平台', context.targetPlatform),
        !isNovel(context) && field('国内/海外', context.dramaMode),
        '输出语言：简体中文',
        field(`全${work}${unitOf(context)}纲`, listText(context.episodes)),
        field('已确认的前序反推资料', listText(context.confirmedStages)),
        field('用户要求', context.userPrompt),
        skillsLine(input),
      ),
      lines(requirementOf(input), replyFormat(form)),
    ),
    form,
  })
}

export const reverseHandler: AiTaskHandler<typeof TASK> = {
  name: TASK,
  outputType: 'json',
  defaultCapabilities: ['settings', 'project-skills'],
  buildPrompt,
  normalize(reply) {
    const { stage, payload } = extractJsonObject(reply)
    return { stage: scalarText(stage), payload: asRecord(payload) }
  },
  finalizeWithInput: ({ payload }, input) => ({
    stage: stageOf(input),
    payload: readReversePayload(knownStageOf(input), payload),
  }),
  texts: textsUnder('payload'),
  validate: ({ payload }) => Object.keys(payload).length > 0,
  describeValidationErrors: () => ['payload 不能为空'],
}

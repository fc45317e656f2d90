// The prompt of a range review. The specialties and the warm-up append to it, so it depends on nothing of theirs.
import type { PromptInput } from '@shared/ai/handler'
import { block, blocks, bullets, lines, numbered, optionalField, withPreamble } from '@shared/ai/prompt-layout'
import type { ScopeChapter } from '@shared/ai/tasks/review'
import { CAUSAL_LINK_LABELS, REPAIR_STRATEGY_LABELS } from '@shared/review/range-vocabulary'
import { REVIEW_REPAIR_ROLES, repairRoleLabel, STORY_REVIEW_CATEGORIES } from '@shared/review/vocabulary'
import { stableStringify } from '@shared/values'
import { STORY_END_CHECK } from '../../prompt/story'
import { basisBlock, MATERIAL_IS_DATA } from '../basis'
import { GLOBAL_DIMENSIONS, MAX_GLOBAL_FINDINGS } from './reply'
import { scopeChaptersOf } from './verify'

export type RangeInput = PromptInput<'short-drama-review-global'>

/** A finding under this code owes a repair plan. */
export const CAUSAL_RULE_CODE = 'R017'

const ROLE = lines(
  '你是短剧公司的剧本统筹，按 short-drama-main /review 的标准连读一段分集正文。',
  '单集里看得出的毛病另有人管。你只找连着看才会暴露的问题：许诺没有兑现，人物前后不是一个人，账对不上，同一场戏演了三遍，果有了而因没有。每个问题都要指出病根在哪一集、该由哪一集来修。',
  `${MATERIAL_IS_DATA}只返回 JSON，不改写正文。`,
)

const RULE_CODES = lines(
  'R001 契约偏移：开篇许诺的看点或题材的核心机制连续几集缺席，或被另一条线取代。',
  'R002 目标失焦：说不出主角这一阶段要什么，或连续几集既没靠近也没远离它。',
  'R003 事件悬空：郑重发起的行动、赌约或危机没有结果，就被下一件事盖过。',
  'R004 主角失位：关键转折靠巧合、贵人或对手犯蠢，主角没有作出选择。',
  'R005 违反约束：与项目硬约束、作者锁定的设定或故事自己立下的规则冲突。',
  'R006 人设断裂：立场、能力或底线变了，却没有促成变化的戏。',
  'R007 关系跳级：信任、心动、决裂或原谅少了中间的台阶，或已经改变的关系被悄悄复位。',
  'R008 认知越界：人物用上了他无从得知的信息，或忘了自己已经知道的事。',
  'R009 对手空转：对手没有自己的利益和办法，输了不长记性，只是换个场合再来一次。',
  'R010 时空矛盾：日期、时限、年龄、路程或谁在场前后对不上。',
  'R011 资源账不平：钱、证据、道具、伤势、身份或能力凭空出现、消失或变了数目。',
  'R012 伏笔失约：强调过的线索到了该用的时候没有用，或揭晓的底牌此前毫无痕迹。',
  'R013 情绪失衡：久压不放、长期平台、高潮透支，或回报刚到手就被抹掉。',
  'R014 桥段复读：同一种冲突和解法反复出现，筹码、代价和关系都没有变。',
  'R015 钩子失信：结尾的悬念在下一集被跳过、被一句误会化解，或连续用同一种卡点。',
  'R016 调度断裂：跨集的站位、动作和信息呈现接不上，或关键转折只被说出来、没有被演出来。',
  `${CAUSAL_RULE_CODE} 因果缺环：决定性的行为（翻脸、下狠手、倒戈、牺牲、原谅）缺少让人相信的前因或后果。必须附 causalRepair。`,
)

const METHOD = numbered(
  '先按顺序读完全部正文，记四本账：timeline（何时发生了什么）、characterStateLedger（谁要什么、知道什么、手里有什么）、relationshipLedger（关系因何而变）、setupAndPayoffLedger（埋了什么、是否已收）。每条一句话，以集名开头，只记后面用得上的。',
  '再对账。怀疑“缺少”之前，回头找一遍它是否换了说法演过；怀疑“矛盾”之前，排除人物在撒谎、试探或误会。',
  `没给你看的集数不作推断：范围之前可能已有铺垫，范围之后可能还会回收。${STORY_END_CHECK}`,
  `一个病根只报一次，牵涉的分集都列进 chapterIds。按伤害从重到轻排列，至多 ${MAX_GLOBAL_FINDINGS} 条；没有就留空，不凑数。`,
)

const FINDING_RULES = bullets([
  'title 以规则编号开头，后接一句具体的话，例如“R011 第3集已经烧掉的欠条在第6集又被拿出来”。',
  'explanation 写正文里发生了什么、哪里说不通；rootCause 写最早是哪一集少了或写错了什么；impact 写观众会在哪里不信或弃剧。这些是给编剧看的，用集名和人名，不用 ID。',
  'severity：主线因此不成立是 critical；明显损伤追看或可信度是 warning；其余是 hint。拿不准取低一级。',
  'chapterId 和 chapterIds 只能照抄下文各集的 chapterId。',
  'evidence、eventEvidence 和 anchorText 都从对应分集的正文逐字照抄，连标点在内，只取同一行之内连续的一段，不跨行、不拼接、不加集名或引号，并且在该集只出现一次。集纲和人物资料不能充当证据。报矛盾要引两头，报重复要引每一次。',
  '靠删减、挪动、补反应或演出已有的事实就能修好的，requiresCreativeDecision 为 false，并给出 causalRepair。必须新增或改动人物、秘密、金额、前史或规则的，设为 true，在 creativeDecisionReason 里写清要作者决定什么，不要替作者编。',
])

const glossary = (labels: Record<string, string>) =>
  Object.entries(labels)
    .map(([term, label]) => `${term}（${label}）`)
    .join('、')

const REPAIR_RULES = bullets([
  'eventChapterId 和 eventEvidence：问题暴露的那一集，以及那个行为的原文。',
  `missingLinks：至少一项，只能取 ${glossary(CAUSAL_LINK_LABELS)}。前后说法不一致的，选因此说不通的那一环。`,
  'existingEvidence：正文里已经有的、可以借力的铺垫；没有就留空。',
  'repairTargets：1 到 8 处，越少越好。病根在前面，就回到前面去补，不要让人物在事发时用一段话解释自己。同一集的同一种 role 只列一次。',
  `role 只能取 ${glossary(Object.fromEntries(REVIEW_REPAIR_ROLES.map((role) => [role, repairRoleLabel(role)])))}。除 event-adjustment 和 consequence 以外，责任集不得晚于事发的那一集。`,
  `strategy 只能取 ${glossary(REPAIR_STRATEGY_LABELS)}。已有事实撑不起那个行为时，用 lower-intensity 把行为降到撑得起的程度。`,
  'purpose：这一集要让观众看见什么，一句话，240 字以内；anchorText：最适合动笔的那一行原文；factsUsed：这处修改依据的已有事实。',
])

/** The form of a finding, for the given categories. */
export function findingContract(categories: readonly string[]) {
  return {
    severity: 'critical|warning|hint',
    category: categories.join('|'),
    title: '',
    explanation: '',
    chapterIds: [''],
    evidence: [''],
    rootCause: '',
    impact: '',
    requiresCreativeDecision: false,
    creativeDecisionReason: '',
    causalRepair: {
      eventChapterId: '',
      eventEvidence: '',
      missingLinks: [''],
      existingEvidence: [{ chapterId: '', evidence: '' }],
      repairTargets: [{ chapterId: '', role: '', strategy: '', purpose: '', anchorText: '', factsUsed: [''] }],
    },
  }
}

export const LEDGERS_CONTRACT = {
  timeline: [''],
  characterStateLedger: [''],
  relationshipLedger: [''],
  setupAndPayoffLedger: [''],
}

const RANGE_FORM = {
  globalReview: {
    qualityStatus: 'pass|needs-revision|fail',
    summary: '',
    storyContract: '',
    ...LEDGERS_CONTRACT,
    findings: [findingContract([...STORY_REVIEW_CATEGORIES, 'filmable'])],
    dimensionScores: GLOBAL_DIMENSIONS.map((dimension) => ({ dimension, score: 0, comment: '' })),
  },
}

const REPORT_RULE =
  'summary 用三五句话说这一段最大的长处、最该先修的问题；storyContract 用一句话说这部剧许诺观众看什么。dimensionScores 按上面的名称和顺序写满五项，各给 0 到 10 的整数和一句评语。没有修复计划时 causalRepair 为 null。'

// The text stands as it is, not as a JSON string: quotations are copied from it, and escapes would get into them.
function formatEpisode({ content, ...head }: ScopeChapter): string {
  return lines(`【分集】${stableStringify(head)}`, content, '【分集结束】')
}

/** `form` is that of the task's own answer: each request shows the whole review's, and its appendix may ask for less. */
export function buildRangePrompt(input: RangeInput, appendix: string, form: object = RANGE_FORM) {
  const { context } = input
  const user = blocks(
    basisBlock('用户确认的项目审阅依据', context.reviewContextSnapshot),
    optionalField('作品形式', context.workForm),
    block('可信审阅技能与标准', input.skillsBlock, 'short-drama-main'),
    block('范围审阅的做法', METHOD),
    block('规则编号', RULE_CODES),
    block('每条问题的写法', FINDING_RULES),
    block('跨集修复计划 causalRepair 的写法', REPAIR_RULES),
    block('通用 globalReview 结构', lines(JSON.stringify(RANGE_FORM), REPORT_RULE)),
    block('本次范围的正式正文（按播出顺序）', blocks(...scopeChaptersOf(context).map(formatEpisode)), '无'),
    appendix,
  )
  return withPreamble(input, { system: ROLE, user, form })
}

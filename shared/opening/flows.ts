// The three ways a work is opened, and the stages in which author and AI go through each.
import type { ProjectRecord } from '@shared/projects/types'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'

export type OpeningFlowType = 'long' | 'short' | 'short-drama'

interface OpeningStageTemplate {
  id: string
  title: string
  /** For the author. */
  desc: string
  /** For the model. */
  goal: string
}

interface OpeningFlow {
  skillId: string
  quickTask: 'story-opening' | 'short-drama-opening'
  stageTask: 'story-opening-stage' | 'short-drama-opening-stage'
  stages: readonly OpeningStageTemplate[]
}

const longOpeningStages: readonly OpeningStageTemplate[] = [
  {
    id: 'long-core',
    title: '核心设定',
    desc: '卖点、规则与主线矛盾',
    goal: '定下一句话卖点、目标读者和他们追更的理由，主角的处境、欲望和独有的优势（连同它的限制与代价），世界里真正会影响剧情的三五条规则，以及足够撑起全书的主线矛盾。',
  },
  {
    id: 'long-cast',
    title: '人物关系',
    desc: '谁想要什么，谁拦着谁',
    goal: '立起开篇要用的 4 到 8 个人物和他们所属的势力：每个人想要什么、怕什么、手里有什么筹码、说话是什么样子；对手为什么非拦着主角不可；每对主要关系的现状、暗账和将来的变化方向。',
  },
  {
    id: 'long-volumes',
    title: '卷纲',
    desc: '每一卷的目标与代价',
    goal: '详写第一卷：阶段目标、主要对手、三次逐级加码的冲突、卷末高潮、主角的所得与代价、通向下一卷的缺口；之后各卷只用两三句话定方向，给连载留出余地。',
  },
  {
    id: 'long-chapters',
    title: '前十章细纲',
    desc: '开篇的钩子与节奏',
    goal: '逐章写出前 10 章细纲。第一章让主角带着麻烦出场，三章之内亮出核心卖点并兑现第一次回报，十章之内走完一个小循环；每一章都由上一章的后果引出。',
  },
  {
    id: 'long-tracking',
    title: '流程文件',
    desc: '交给后续写作的工作底稿',
    goal: '把已确认的内容整理成动笔时要查的底稿：写作计划、伏笔表（埋在哪一章、怎样伪装、预计何处回收）、关键道具与资源的账目、不可违背的设定；并指出各阶段之间还对不上的地方。',
  },
]

const shortOpeningStages: readonly OpeningStageTemplate[] = [
  {
    id: 'short-emotion',
    title: '情绪目标',
    desc: '读完之后，心里留下什么',
    goal: '只选一种主情绪，说清读者为谁不平、盼着看到什么、读完留下什么余味；定下叙述人称、一句话梗概和能让人停下来的开头三句话。',
  },
  {
    id: 'short-frame',
    title: '核心框架',
    desc: '人物、处境与唯一的冲突',
    goal: '定下主角的身份与处境、不超过 5 人的关系场、贯穿全文的唯一冲突、主角退无可退的原因，以及从起点到结局的情绪曲线。',
  },
  {
    id: 'short-reversal',
    title: '反转与线索',
    desc: '真相是什么，事先藏在哪里',
    goal: '设计核心反转：读者起初相信什么，真相是什么，真相成立需要哪些条件，由谁在什么场合揭开；再给出 3 到 5 条铺垫线索，各写明初读时的意思和回看时的意思。',
  },
  {
    id: 'short-sections',
    title: '小节大纲',
    desc: '从开头到结尾的每一节',
    goal: '写出全文 8 到 16 个小节：每节的主事件、3 到 5 个子事件、目标情绪、读者新知道的事、节尾钩子和用到的线索或物件；动静交替，每条线索都有着落。',
  },
  {
    id: 'short-route',
    title: '写作路线',
    desc: '声口、详略与结尾的余味',
    goal: '定下叙述声口、各节的详略与对话密度、必须写足的两三场戏、结尾停在哪个画面上，并列出成稿后用来核对线索回收的清单。',
  },
]

const shortDramaOpeningStages: readonly OpeningStageTemplate[] = [
  {
    id: 'drama-start',
    title: '短剧定位',
    desc: '拍给谁看，凭什么留下',
    goal: '定下一句话卖点、目标观众和对他们的情绪承诺，选定首集开场引擎、核心阻力和情绪回报颗粒，并说明这些选择为什么适合当前的平台、单集时长和制作约束。',
  },
  {
    id: 'drama-plan',
    title: '创作方案',
    desc: '故事包、阶段推进与付费卡点',
    goal: '写出故事包（背景、主线、结局）、核心规则与亮点、按集数区间划分的全剧阶段大纲、前 10 集的开局节奏（每集的钩子与兑现、第一个付费卡点的位置），以及这个故事撑得起多少集。',
  },
  {
    id: 'drama-characters',
    title: '角色与阻力',
    desc: '谁拦着主角，凭什么拦得住',
    goal: '立起 4 到 8 个常驻角色：一眼能认出的身份与外形、欲望、软肋和说话方式；把阻力分成由近到远的几层，每层写明利害、手里的资源、升级的条件和退场的方式；写清主要关系和它们的转折点。',
  },
  {
    id: 'drama-outline',
    title: '分集集纲',
    desc: '前十集的事件与钩子',
    goal: '逐集写出前 10 集的集纲（全剧不足 10 集时写完全剧）：开场冲突、主事件与因果、情绪回报、信息或关系的变化、集尾停在哪个动作或哪句话上；下一集从上一集停下的地方接起。',
  },
  {
    id: 'drama-review',
    title: '开拍前复核',
    desc: '钩子、因果与成本再过一遍',
    goal: '以审片人的眼光复核已确认的内容：首集留不留得住人，付费卡点是否卡在最想看的地方，重手段有没有相称的动机，套路是否重复，场景与人数是否超出制作约束，有无过审风险；列出待回收的钩子和写剧本时必须守住的规则。',
  },
]

const NOVEL_TASKS = { quickTask: 'story-opening', stageTask: 'story-opening-stage' } as const

export const OPENING_FLOWS: Record<OpeningFlowType, OpeningFlow> = {
  long: { ...NOVEL_TASKS, skillId: 'story-long-write', stages: longOpeningStages },
  short: { ...NOVEL_TASKS, skillId: 'story-short-write', stages: shortOpeningStages },
  'short-drama': {
    quickTask: 'short-drama-opening',
    stageTask: 'short-drama-opening-stage',
    skillId: SHORT_DRAMA_SKILL_ID,
    stages: shortDramaOpeningStages,
  },
}

export function openingFlowTypeOf(work: Pick<ProjectRecord, 'projectKind' | 'novelLength'>): OpeningFlowType {
  return work.projectKind === 'short-drama' ? 'short-drama' : work.novelLength
}

export function stageLabel(flowType: OpeningFlowType, stageId: string): string {
  const stage = OPENING_FLOWS[flowType].stages.find(({ id }) => id === stageId)
  return stage ? `${stage.title}。${stage.goal}` : '承接已锁定的阶段，给出下一步可供确认的草案。'
}

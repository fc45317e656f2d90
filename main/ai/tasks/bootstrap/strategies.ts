// How a first design differs by genre and by length.
import { bullets, field, textOf } from '@shared/ai/prompt-layout'
import type { AiTaskContext } from '@shared/ai/types'
import { normalizeNovelLength, resolveNovelLengthLabel } from '@shared/projects/options'

type GenreStrategy = Record<
  'storyFocus' | 'worldviewBias' | 'conflictStyle' | 'outlineShape' | 'toneConstraints',
  string
>

const DEFAULT_STRATEGY: GenreStrategy = {
  storyFocus: '先抓住主角最清楚的欲望、最真实的阻碍，以及最有辨识度的故事入口。',
  worldviewBias: '只保留最能推动情节的 3 条骨架设定，不要堆砌。',
  conflictStyle: '让冲突尽快落到人物的选择、利益的碰撞或情感的压力上，不喊空口号。',
  outlineShape: '三条大纲构成连续的起势、升级和带钩子的收束。',
  toneConstraints: '使用好读的中文网文语言，注重画面、目标和悬念。',
}

/** By the labels of the genre picker. */
const GENRE_STRATEGIES: Record<string, GenreStrategy> = {
  科幻: {
    storyFocus: '只立一个核心假设，追问它怎样改变了一个具体的人的生计与选择。',
    worldviewBias: '写清这项技术能做什么、不能做什么、由谁掌握，以及它重排了怎样的社会秩序。',
    conflictStyle: '难题由假设本身推出，也靠已经交代的规则解决，不临时发明新技术。',
    outlineShape: '从一次反常的现象切入，经过验证与误判，露出更大尺度的真相。',
    toneConstraints: '冷静、具体，原理藏在行动里，不写成说明书。',
  },
  奇幻: {
    storyFocus: '让主角因一个私人的愿望闯进陌生的秩序，惊奇感与代价一起出现。',
    worldviewBias: '优先交代魔法的来源与代价、一个风貌鲜明的地方、一桩至今未了的旧约。',
    conflictStyle: '种族、信仰和誓约各有道理，主角得到一方就要辜负另一方。',
    outlineShape: '日常被打破，越过门槛结识同伴，第一次动用力量并付出代价。',
    toneConstraints: '有异域的质感，专有名词少而好记，不罗列编年史。',
  },
  仙侠: {
    storyFocus: '说清主角为何求道、有什么放不下，让修行成为对这份执念的考验。',
    worldviewBias: '境界只交代眼前两三层，重点写资源归谁、因果怎样偿还、宗门凭什么立足。',
    conflictStyle: '机缘必有人争，恩怨必有来处；以弱胜强靠事先的准备和代价。',
    outlineShape: '凡尘受困，得到带隐患的机缘，初试锋芒却结下更大的因果。',
    toneConstraints: '略带古意而不晦涩，不堆境界名和法宝名。',
  },
  都市: {
    storyFocus: '从钱、面子、家人或前途上的一个现实困境起笔，让主角的长处立刻有用武之地。',
    worldviewBias: '写一个行业的门道、一张人情网，以及主角的优势受什么限制。',
    conflictStyle: '对手为切身利益出手，主角靠信息、本事和人心扳回，回报看得见、算得清。',
    outlineShape: '当众受挫，抓住机会小胜一场，因此被更高一层的人注意到。',
    toneConstraints: '口语、利落，价钱和流程经得起推敲，配角不降智。',
  },
  悬疑: {
    storyFocus: '抛出一个看似不可能的具体谜面，并给主角一个非查不可的私人理由。',
    worldviewBias: '先定真相，再定封闭的环境、调查手段的边界和一桩被掩盖的旧事。',
    conflictStyle: '每个人为各自的秘密撒谎；线索公平地给出，误导来自解读而不是隐瞒。',
    outlineShape: '异常出现，得出一个合理却错误的解释，再被一件新证据推翻。',
    toneConstraints: '克制、准确，靠细节生出不安，不故弄玄虚。',
  },
  历史: {
    storyFocus: '把主角放在大事将至的一个小位置上，先求立足，再图改变。',
    worldviewBias: '优先写制度、钱粮和身份的约束，以及当时的人认为理所当然的事。',
    conflictStyle: '各方都从自己的处境出发做聪明的事；见识要过得了人力、物力和人心三关。',
    outlineShape: '身陷一桩具体的祸事，借时势脱身，从此被卷进更大的棋局。',
    toneConstraints: '稳重明白，称谓器物合乎时代，不掉书袋。',
  },
  言情: {
    storyFocus: '写清两个人为何偏偏被对方吸引，又各自因为什么不敢靠近。',
    worldviewBias: '设定服务于相处：让两人躲不开的处境、身份的落差、各自的旧伤。',
    conflictStyle: '阻力来自真实的立场和性格，不靠一句话就能解开的误会；两人各有自己的追求。',
    outlineShape: '带着偏见相遇，被迫共事时看见另一面，心动与顾虑同时加深。',
    toneConstraints: '细腻而有分寸，用动作和潜台词写心动，少直接宣告。',
  },
  恐怖: {
    storyFocus: '让一件熟悉的东西变得不对劲，并使主角无法一走了之。',
    worldviewBias: '定下异常的触发条件、禁忌和来历，只向读者露出一部分。',
    conflictStyle: '人物做了合理的自救仍然失算，安全的范围一步步缩小，同伴渐渐不可信。',
    outlineShape: '察觉异样，试探规则付出代价，发现自以为安全的地方早已失守。',
    toneConstraints: '用声音、气味和留白积累压迫感，不靠血腥堆砌。',
  },
  校园: {
    storyFocus: '围绕一个有期限的目标和一段说不出口的心事，写主角怎样长大一点。',
    worldviewBias: '写出班级里的小圈子、学校的规矩与日程，以及各人身后的家庭。',
    conflictStyle: '事情不大，对当事人却重要；冲突来自自尊、比较、友情和去留。',
    outlineShape: '座位或身份发生变动，在共同的任务里走近，一次公开的场合让心事露馅。',
    toneConstraints: '清爽自然，说这个年纪的人会说的话，不说教。',
  },
  轻小说: {
    storyFocus: '用一句话讲得清的反差处境，带出一群让人想一直看下去的角色。',
    worldviewBias: '一条古怪而严格的规则，一个常聚的据点，其余从简。',
    conflictStyle: '麻烦由各人的执念和错位的理解滚大，玩笑底下留一件认真的事。',
    outlineShape: '离奇的相遇，被迫结伴闹出乱子，收场时露出同伴的秘密。',
    toneConstraints: '轻快，对白多，人人有自己的口吻，不硬塞流行梗。',
  },
  末世: {
    storyFocus: '明确主角眼下缺什么、要护住谁，以及为了活下去也不肯做的事。',
    worldviewBias: '交代灾变的规律、最稀缺的资源和幸存者之间的新秩序。',
    conflictStyle: '外部威胁定下期限，真正的难题是分配与信任；每次收获都有消耗。',
    outlineShape: '秩序崩塌，抢出第一个落脚点，随即发现灾变还在升级。',
    toneConstraints: '紧迫、硬朗，物资和伤势有账可查，残酷里留一点暖意。',
  },
  游戏竞技: {
    storyFocus: '给主角一项独到的本事、一个致命的短板和一场非赢不可的比赛。',
    worldviewBias: '讲清胜负规则、当前的主流打法，以及赛制和战队的生存压力。',
    conflictStyle: '胜负出自判断、博弈和配合，对手同样会研究和进步。',
    outlineShape: '低谷中露一手，入队磨合暴露短板，在首场硬仗里引来宿敌。',
    toneConstraints: '热血明快，不玩游戏的人也看得懂局势，不刷数据面板。',
  },
}

const LENGTH_ADJUSTMENTS = {
  long: {
    pacing: '开篇尽快亮出卖点并兑现第一次回报，同时留出能够持续升级的目标。',
    outline: '三条大纲只走完开局的第一个小循环，每条约 3000 字，末条引出更大的对手或疑问。',
    world: '设定要有可以逐层揭开的纵深，先写主角眼下碰得到的那一层。',
  },
  short: {
    pacing: '第一段就进入冲突，只走一条线，情绪一路加压，到反转处集中释放。',
    outline: '三条大纲就是起因、转折和结局，每条约 2000 到 4000 字，埋下的线索全部收回。',
    world: '只留与核心冲突和反转直接有关的设定，一两句话就能让人明白。',
  },
}

export function resolveProjectBootstrapPromptParts({ projectGenre, projectNovelLength }: AiTaskContext) {
  const genreLabel = textOf(projectGenre) || '未指定'
  const lengthLabel = resolveNovelLengthLabel(projectNovelLength)
  const own = Object.hasOwn(GENRE_STRATEGIES, genreLabel) ? GENRE_STRATEGIES[genreLabel] : undefined
  const strategy = own ?? DEFAULT_STRATEGY
  const length = LENGTH_ADJUSTMENTS[normalizeNovelLength(projectNovelLength)]
  const custom = `"${genreLabel}"是本作的主导题材，每条设定和大纲都必须围绕它来构建，不要套用通用模式。`
  const strategyBlock = bullets([
    field('题材聚焦', strategy.storyFocus),
    field('世界观偏向', strategy.worldviewBias),
    field('冲突设计', strategy.conflictStyle),
    field('大纲组织', strategy.outlineShape),
    field('语气边界', strategy.toneConstraints),
    field(`${lengthLabel}节奏`, length.pacing),
    field(`${lengthLabel}大纲要求`, length.outline),
    field(`${lengthLabel}设定要求`, length.world),
    ...(own ? [] : [field('自定义题材处理', custom)]),
  ])
  return { genreLabel, lengthLabel, strategyBlock }
}

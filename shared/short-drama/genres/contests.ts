// Genres about getting the better of an opponent.
import type { GenreQualityProfile } from '../genre-types'
import { signalGroup, words } from './word-lists'

/**
 * The aliases are searched for in what a project says of itself, the signals further down stand
 * for what its episodes show, so 神医 can be in both lists without harm. The label takes no part in
 * that search: 逆袭 alone selects nothing here, while 男频逆袭 matches through 男频. structureChain has
 * four steps but signalGroups has five entries, as 身份回报 has no step of its own. From there on the
 * two lists are out of line, so don't pair them by position.
 */
export const POWER_FANTASY: GenreQualityProfile = {
  genreId: 'male_power_fantasy',
  label: '男频逆袭',
  aliases: words('男频 战神 赘婿 神医 龙王 兵王 神豪 高手下山 强者归来 扮猪吃虎 鉴宝 武侠'),
  audiencePromise: '看被低估的人在要紧关头拿出真本事，护住在乎的人，让轻视他的人当面认账，再迎上更够格的对手。',
  openingEngines: [
    '家人受欺时，主角正以最不起眼的身份在场',
    '权威断言无解，主角指出一处错',
    '当众立下输不起的赌约',
    '归来第一天发现托付的人被亏待',
  ],
  coreObstacleTypes: [
    '身份低微，连出手的资格都没有',
    '有必须隐藏实力的理由',
    '对手掌握行规和资源',
    '要保护的人不信任他',
    '旧伤或承诺限制能力',
  ],
  rewardUnits: [
    '一次看得出门道的出手',
    '对手按自己定的赌约认输',
    '亲近的人得到保护和体面',
    '懂行的人先认出分量',
    '揭开一层身份或收回一份产业',
  ],
  hookTypes: [
    '出手的路数被旧敌认出',
    '败者背后的人改从家人下手',
    '赢来的东西藏着旧案线索',
    '救人就得暴露身份',
    '最拿手的本事第一次失灵',
  ],
  episodeMustHave: [
    '有实际损失的压迫',
    '主角的判断、布局或能力动作',
    '局部兑现，或看得见的反击准备',
    '对手与被保护者的具体反应',
  ],
  hardFailSignals: [
    '整集挨骂，主角无理由地不作为',
    '每次都靠一通电话或来人下跪解围',
    '身份已经证实，同一批人照旧不信',
    '胜利立刻作废，只换个人重演羞辱',
  ],
  auditRubric: {
    softQuestions: [
      '他此刻忍或不忍，理由清楚吗',
      '本事是演出来的，还是旁人喊出来的',
      '回报是否对准先前那次羞辱或损失',
      '对手凭已知信息这样做合理吗',
      '下一个对手带来了不同的难题吗',
    ],
  },
  deterministicChecks: {
    structureChain: ['具体受压', '能力动作', '局部打脸/护住目标', '更强对手或代价'],
    signalGroups: [
      signalGroup('pressure', '具体受压', '废物 也配 滚 跪 赶出 逼 威胁 看不起 赌 拦住 骗子 算什么东西'),
      signalGroup('ability', '能力动作', '出手 银针 把脉 一招 扣住 接住 看穿 鉴定 令牌 下令 制住 挡下'),
      signalGroup('payback', '打脸或护住目标', '认输 道歉 赔 醒了 救 护 拿回 服了 不可能 请教 求饶 兑现'),
      signalGroup('standing', '身份回报', '身份 先生 大师 神医 恭迎 认出 师承 上座 名号 原来是'),
      signalGroup('escalation', '更强对手或代价', '背后 幕后 师父 家主 旧伤 暴露 战书 报复 等着 带走 代价'),
    ],
  },
}

/**
 * The aliases have to be in simplified characters, because a project's text is converted before
 * the search: a project genre of 宮鬥 becomes 宫斗 and matches. A refusal covers only the alias that
 * directly follows it. In 不要宫斗，宅斗为主 the first word is refused, yet 宅斗 still counts for this
 * profile. One such mention is enough in the genre or the premise, unless a profile earlier in the
 * list matches as well, since the first match there wins and not the first in the text.
 */
export const COURT: GenreQualityProfile = {
  genreId: 'court_palace',
  label: '宫廷权谋',
  aliases: words('宫斗 宅斗 权谋 宫廷 后宫 朝堂 夺嫡 嫡女 庶女 侯门 女帝'),
  audiencePromise: '看身处下位的人读懂规矩和人心，借对手的局反将一军，一步步把生死和话语权拿回自己手里。',
  openingEngines: [
    '一道接与不接都是罪的命令',
    '赃物在众目睽睽下从主角处搜出',
    '赏赐里藏着试探',
    '大礼将行，名分忽然被换',
  ],
  coreObstacleTypes: [
    '名分与礼法的压制',
    '裁决者在意的利益与真相不合',
    '人证物证握在别人手里',
    '盟友各有家族和退路',
    '赢得太显眼就会招来猜忌',
  ],
  rewardUnits: [
    '用对方搬出的规矩反制对方',
    '同一件证物翻出另一层意思',
    '收服一个关键的人',
    '得到名分、账册或掌事权',
    '一句体面话逼对手自断臂膀',
  ],
  hookTypes: [
    '证人临场改口',
    '上位者早已知情',
    '奖赏同时是一道险差',
    '弃子留下指向自己人的东西',
    '扳倒的人只是替人办事',
  ],
  episodeMustHave: [
    '一条此刻能伤人的规矩或权力关系',
    '各方明确的所求',
    '一步有依据的策略行动',
    '证据、信任或权位的变化',
  ],
  hardFailSignals: [
    '胜负全凭上位者无缘由的偏爱',
    '对手当众自曝或用一戳就破的栽赃',
    '翻盘证据事前毫无踪影',
    '公然犯上却没有任何后果',
  ],
  auditRubric: {
    softQuestions: [
      '观众是否在翻盘前就懂了那条规矩',
      '主角的消息和人手从哪里来',
      '裁决者这样判，对自己有什么好处',
      '台词是否合身份，并且话里有话',
      '这一局之后，谁欠了她，谁开始防她',
    ],
  },
  deterministicChecks: {
    structureChain: ['规矩压制', '证据/把柄', '策略行动', '权力变化', '更深局势'],
    signalGroups: [
      signalGroup('protocol', '规矩压制', '规矩 宫规 家法 祖制 旨 放肆 跪 罪 尊卑 名分 以下犯上'),
      signalGroup('leverage', '证据或把柄', '证据 人证 把柄 账册 密信 药渣 供词 笔迹 印 搜 脉案'),
      signalGroup('stratagem', '策略行动', '将计就计 故意 调包 安排 试探 放出 盯着 请旨 对质 敢问 查验 联手'),
      signalGroup('power_shift', '权力变化', '晋 册封 禁足 降为 贬 掌家 协理 对牌 兵权 赏 罚 交出 拿下'),
      signalGroup('deeper_game', '更深局势', '背后 幕后 灭口 太后 东宫 前朝 密诏 棋子 指使 召见 另有'),
    ],
  },
}

/**
 * 前世 alone is no alias, only a signal of 旧命运或旧账, so a premise that merely speaks of a former life
 * does not select this profile, while 前世惨死 does. The decades are spelled in characters: 重回八零
 * matches, 重回80 does not. Mentions are added up over all aliases, so 重生复仇 counts as two. In the
 * workflow documents one such phrase stays below the three that are needed; two of them make four,
 * which suffice if the other genres together have at most three.
 */
export const REBIRTH_REVENGE: GenreQualityProfile = {
  genreId: 'rebirth_revenge',
  label: '重生复仇',
  aliases: words('重生 复仇 重活一世 重来一世 前世惨死 逆天改命 穿书 重回八零 重回九零'),
  audiencePromise: '看吃过大亏的人带着先知或查到的底细抢先一步，把旧账一笔笔讨回来，并在局势变样之后靠自己继续赢。',
  openingEngines: [
    '醒在铸成大错的前一刻',
    '同一杯酒、同一份文件再次递到面前',
    '换了身份回到仇人身边',
    '本该出事的人还活着，只剩一天可救',
  ],
  coreObstacleTypes: [
    '知道结局却拿不出证据',
    '眼下的身份和资源不够',
    '要救的人仍信任仇人',
    '行动改变了原有的时间线',
    '记忆或旧情报里有误判',
  ],
  rewardUnits: [
    '避开一个曾经踩中的陷阱',
    '让设局者自食其果',
    '保住曾经失去的人或物',
    '抢先得到盟友和机会',
    '讨回一笔指名道姓的旧账',
  ],
  hookTypes: [
    '该发生的事提前了',
    '仇人说出此时不该知道的话',
    '救下一人，祸事落到另一人头上',
    '昔日恩人出现在仇人那边',
    '对手开始试探她的来历',
  ],
  episodeMustHave: [
    '一个明确的旧命运节点或旧账',
    '凭信息优势采取的主动行动',
    '与原先结局不同的局部结果',
    '改变带来的反应或代价',
  ],
  hardFailSignals: [
    '反复回忆和发誓，整集没有行动',
    '明知陷阱却无理由地再踩一次',
    '知道自己从未有机会得知的事',
    '局势已经大变，对手仍照旧行事',
  ],
  auditRubric: {
    softQuestions: [
      '观众知道原本会怎样，因而看得出改了什么吗',
      '她把消息变成了哪一步行动',
      '报复与对方的所作所为相称吗',
      '对手吃亏后有没有调整',
      '除了报仇，她还想保住怎样的生活',
    ],
  },
  deterministicChecks: {
    structureChain: ['旧命运节点', '提前行动', '局部改写', '蝴蝶效应', '新代价'],
    signalGroups: [
      signalGroup('old_fate', '旧命运或旧账', '前世 上一世 上辈子 重生 当年 那天 害死 日历 原本 这笔账 原书'),
      signalGroup('early_move', '提前行动', '提前 抢先 这一次 这次 这一世 调换 录音 备好 拦下 等着 早就 先一步'),
      signalGroup('rewrite', '局部改写', '躲过 救下 保住 拿回 揭穿 落空 自食 改变 活着 退婚 拒绝 证据'),
      signalGroup('ripple', '连锁变化', '不一样 不对 怎么会 变了 不该 本该 起疑 试探 没发生 像换了'),
      signalGroup('new_cost', '新的代价', '代价 暴露 盯上 连累 失去 报复 幕后 出事 来不及 查她 查他'),
    ],
  },
}

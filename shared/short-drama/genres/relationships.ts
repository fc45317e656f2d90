// Genres about family and love.
import type { GenreQualityProfile } from '../genre-types'
import { signalGroup, words } from './word-lists'

/**
 * 家庭 alone is no alias, since stories of other genres have families too; the words here name a
 * kind of drama or a typical quarrel. They match inside longer words, so 扶弟 also finds 扶弟魔. They
 * may overlap as well: 家庭伦理剧 contains both 家庭伦理 and 伦理剧 and counts as two mentions, which matters
 * only in the workflow documents, where three are needed. Signals as short as 房 or 账 also occur in
 * words like 房间, so one of them by itself says little about an episode.
 */
export const FAMILY_ETHICS: GenreQualityProfile = {
  genreId: 'family_ethics',
  label: '家庭伦理',
  aliases: words('家庭伦理 伦理剧 家庭剧 婆媳 家长里短 重男轻女 扶弟 养老纠纷 赡养 亲情剧 寻亲 断亲 真假千金 中老年'),
  audiencePromise: '把一家人心照不宣的不公摆上桌，看一直忍让的人算清账、立住界限，让每个人担起自己那份责任。',
  openingEngines: [
    '团圆饭上一次明摆着的区别对待',
    '病床前无人肯签字出钱',
    '积蓄或房子被家人擅自许给别人',
    '多年的付出被一句话抹掉',
  ],
  coreObstacleTypes: [
    '以孝顺和亲情为名的索取',
    '房产、彩礼与照料责任分配不公',
    '伴侣和稀泥',
    '亲友议论与经济依赖',
    '主角自己仍盼着被家人认可',
  ],
  rewardUnits: [
    '第一次当面说不',
    '一笔旧账被摊开算清',
    '沉默的家人站出来',
    '占便宜的人亲自尝到那份辛苦',
    '拿回钱、住处或迟到的承认',
  ],
  hookTypes: [
    '存折或房本上的名字不对',
    '最信任的家人早就知情',
    '刚划清界限，老人就被送到门口',
    '旧物揭出另一笔亲情债',
    '必须在两个亲人之间表态',
  ],
  episodeMustHave: [
    '一件落在钱、物或照料上的具体不公',
    '各方说得出口的理由',
    '主角的一次选择或态度推进',
    '责任、利益或关系位置的变化',
  ],
  hardFailSignals: [
    '整集争吵哭诉，结束时一切照旧',
    '家人毫无缘由地轮番作恶',
    '长期伤害靠一场病或一句道歉勾销',
    '靠突然暴富绕开家庭矛盾',
  ],
  auditRubric: {
    softQuestions: [
      '这笔账里谁付出、谁得利，观众清楚吗',
      '主角为什么忍到今天，又为什么今天不忍',
      '偏心的人有没有自己的道理和软处',
      '表态之后，日子具体怎样变了',
      '和解之前，有人真正承担代价吗',
    ],
  },
  deterministicChecks: {
    structureChain: ['具体不公', '利益/责任账', '公开选择', '关系变化', '现实后果'],
    signalGroups: [
      signalGroup('unfairness', '具体不公', '偏心 凭什么 外人 让着 应该的 白养 不孝 赶出 伺候 委屈 瞒着'),
      signalGroup('family_account', '利益或责任账', '房 彩礼 存折 工资 医药费 学费 养老 遗产 欠条 账 照顾 退休金'),
      signalGroup('open_choice', '公开选择', '不给 不管 不同意 拒绝 说清楚 分家 离婚 搬 签字 当着 从今天 够了'),
      signalGroup('relation_shift', '关系变化', '断绝 道歉 对不起 认错 站到 护住 改口 回家 原谅 一家人 错怪'),
      signalGroup('consequence', '现实后果', '还钱 过户 停卡 收回 起诉 调解 轮流 住院 行李 钥匙 协议 自己过'),
    ],
  },
}

export const REGRET_ROMANCE: GenreQualityProfile = {
  genreId: 'regret_romance',
  label: '虐恋追悔',
  aliases: words('追妻 追夫 火葬场 虐恋 虐心 虐爱 追悔 破镜重圆 替身文学 替身情人 带球跑'),
  audiencePromise: '看被辜负的人收回真心、过好自己的日子，看辜负者一点点明白失去了什么，并为此付出相称的代价。',
  openingEngines: [
    '最需要他的时刻，他选了别人',
    '她平静地签好字，开始离开的倒计时',
    '纪念日里发现自己只是替代品',
    '多年后重逢，求人的一方换了位置',
  ],
  coreObstacleTypes: [
    '无法撤销的旧伤',
    '孩子、事业或债务造成的牵连',
    '追悔者仍把控制当作爱',
    '有利害动机的隐瞒',
    '旧情未尽与自尊相争',
  ],
  rewardUnits: [
    '一次不再回头的拒绝',
    '被冤枉的旧事得到证实',
    '惯用的哄人办法第一次失效',
    '追悔者放弃真正看重的东西',
    '主角在新生活里被尊重',
  ],
  hookTypes: [
    '迟到的证据送到他手上',
    '他赶回家，只剩一把钥匙',
    '补偿反而揭开更深的伤',
    '她身边的位置有了别人',
    '她答应见面，却带来最后一份文件',
  ],
  episodeMustHave: [
    '一处具体的伤害或它留下的后果',
    '受伤一方自己作出的选择',
    '认知、代价或边界至少推进一项',
    '双方情绪都落在行动上',
  ],
  hardFailSignals: [
    '下跪、送礼或一句有苦衷就抹平重大伤害',
    '一句话能解开的误会被无故拖延',
    '只有受虐，人物与关系毫无变化',
    '把强迫和伤害当作深情来奖赏',
  ],
  auditRubric: {
    softQuestions: [
      '观众看得出她当初为什么爱吗',
      '她的离开有没有实际行动',
      '他后悔的是伤了人，还是少了人照顾',
      '补偿是否对准当初那处伤，代价够不够',
      '这次拉扯之后，两人的边界变在哪里',
    ],
  },
  deterministicChecks: {
    structureChain: ['伤害证据', '拒绝/离开', '追悔付费', '旧情拉扯', '边界变化'],
    signalGroups: [
      signalGroup('hurt', '伤害证据', '骗 替身 病历 手术 伤 疤 丢下 冤枉 没接 那晚 当年 背叛'),
      signalGroup('departure', '拒绝或离开', '离婚 分手 离开 签字 放手 行李 机票 拉黑 退回 不必 不用了 摘下'),
      signalGroup('remorse', '追悔的代价', '后悔 对不起 错了 弥补 道歉 求你 放弃 澄清 跪 赔 找到她 去查'),
      signalGroup('old_bond', '旧情拉扯', '戒指 照片 以前 从前 记得 习惯 纪念日 孩子 爱过 留着'),
      signalGroup('boundary', '边界变化', '到此为止 别再 不再 晚了 没关系了 最后一次 机会 条件 自重 关门 重新'),
    ],
  },
}

/**
 * 霸总 and 霸道总裁 are both listed because neither contains the other, and 总裁 alone selects nothing. 契约
 * needs 婚姻 or 恋爱 behind it, as by itself it is a signal of the system genre. In the workflow
 * documents this profile must outnumber all others together: 闪婚 twice and 萌宝 twice make 4, which
 * beats a single 重生, since 8 is more than 5. Against four mentions of 重生 it does not, since 8 is
 * not more than 8, and the general profile is taken.
 */
export const SWEET_MARRIAGE: GenreQualityProfile = {
  genreId: 'sweet_marriage',
  label: '甜宠婚恋',
  aliases: words(
    '甜宠 甜剧 甜恋 高甜 闪婚 先婚后爱 契约婚姻 契约恋爱 婚恋 霸总 霸道总裁 萌宝 团宠 宠妻 双向暗恋 恋爱喜剧',
  ),
  audiencePromise: '看两个人在一件件小事里成为彼此的例外，每集都更近一点，嘴上还没承认，行动已经藏不住。',
  openingEngines: [
    '各有难处的两人当场约定结婚',
    '刚立好互不干涉的规矩就被迫同住',
    '在最狼狈的场合认出新婚对象',
    '必须在熟人面前扮一次恩爱',
  ],
  coreObstacleTypes: [
    '约定的界限与真心冲突',
    '身份或处境的差距',
    '两人表达关心的方式错位',
    '家人和工作带来的现实选择',
    '怕自己只是一厢情愿',
  ],
  rewardUnits: [
    '只为对方破一次例',
    '随口说的小事被记住',
    '当众明确站在对方一边',
    '强势的一方肯示弱',
    '称呼、距离或生活习惯的一点改变',
  ],
  hookTypes: [
    '假戏里说出一句真话',
    '藏着的关心被当场撞破',
    '协议到期的日子到了',
    '隐瞒的身份即将碰面',
    '一方认真追问两人算什么关系',
  ],
  episodeMustHave: [
    '两位主角之间有来有往的互动',
    '一个出自人物性格的具体糖点',
    '一次试探或边界上的小冲突',
    '关系比开场时移动一步',
  ],
  hardFailSignals: [
    '只靠摔倒、壁咚和砸钱重复发糖',
    '误会连续压过甜感且没有回报',
    '一方始终只等被救，没有意愿和行动',
    '把羞辱、监控或强迫写成宠爱',
  ],
  auditRubric: {
    softQuestions: [
      '为什么偏偏是这个人让他心动',
      '这个糖点换一对情侣还成立吗',
      '双方是否都有付出和回应',
      '误会是否合乎性格，并让两人更了解彼此',
      '上集的靠近在本集留下痕迹了吗',
    ],
  },
  deterministicChecks: {
    structureChain: ['靠近', '试探', '误会/边界冲突', '保护或示弱', '关系位移'],
    signalGroups: [
      signalGroup('closeness', '靠近', '靠近 凑近 牵 抱 吻 对视 耳根 脸红 披 同住 并肩 握住'),
      signalGroup('probing', '试探', '喜欢 在意 吃醋 担心 为什么帮 算什么 试探 偷看 顺路 当真 故意'),
      signalGroup('friction', '误会或边界', '协议 约定 误会 越界 假装 演戏 分房 规矩 隐瞒 躲 别多想'),
      signalGroup('care', '保护或示弱', '护 挡 照顾 上药 别怕 有我 别走 陪 等你 留灯 撑伞 热好'),
      signalGroup('bond_shift', '关系位移', '太太 老婆 老公 夫人 我们家 公开 告白 戒指 改口 钥匙 回家 答应'),
    ],
  },
}

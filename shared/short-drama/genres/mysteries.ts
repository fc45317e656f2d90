// Genres about finding out how the world works.
import type { GenreQualityProfile } from '../genre-types'
import { signalGroup, words } from './word-lists'

/**
 * 推理 alone is no alias; it takes 推理剧 or 本格推理, and 本格推理剧 contains both and so counts twice where
 * mentions are added up. 恐怖 is short enough to match inside 恐怖片: a premise that calls the work
 * 一部恐怖片 selects this profile, while one about a neighbour who 总看恐怖片 does not, since 看 directly
 * before the alias cancels it. The signal groups follow the steps of structureChain one by one,
 * but no type ties them, so a new step needs an entry in both.
 */
export const SUSPENSE: GenreQualityProfile = {
  genreId: 'suspense_thriller',
  label: '悬疑惊悚',
  aliases: words('悬疑 惊悚 刑侦 探案 破案 推理剧 本格推理 罪案 谍战 灵异 怪谈 恐怖'),
  audiencePromise: '让观众和主角看着同样的线索，每集弄清一件事，又因此发现更不对劲的地方，危险随着答案一起靠近。',
  openingEngines: [
    '熟悉的日常里多出一样不该有的东西',
    '已经不在的人发来消息',
    '两份都可信的证词互相冲突',
    '主角在现场发现自己的物品',
  ],
  coreObstacleTypes: [
    '证据正在消失',
    '证人各有要瞒的事',
    '主角的记忆或身份不被信任',
    '封闭环境与时限',
    '追查会危及身边的人',
  ],
  rewardUnits: [
    '一条可以验证的新线索',
    '一句谎话被细节戳穿',
    '排除一个嫌疑或解开一个小谜',
    '旧画面有了新的解释',
    '凭观察躲过一次危险',
  ],
  hookTypes: [
    '证物指向最信任的人',
    '时间线里多出一个人',
    '对方知道只有主角知道的细节',
    '刚得到的答案推翻了前提',
    '观察者发现自己正被观察',
  ],
  episodeMustHave: ['一个具体的待解问题', '主角主动的查证', '观众看得见的线索或认知变化', '更近的危险或更准确的新问题'],
  hardFailSignals: [
    '只有气氛和惊吓，没有新信息',
    '破案依靠从未出现的证据',
    '用梦境或幻觉随意取消已发生的事',
    '关键真相全靠凶手无故自述',
  ],
  auditRubric: {
    softQuestions: [
      '结论能从已展示的线索推出来吗',
      '误导在真相揭开后仍说得通吗',
      '主角为什么不求助、不离开',
      '本集回答了什么，又新问了什么',
      '各人的知情范围和时间线是否一致',
    ],
  },
  deterministicChecks: {
    structureChain: ['异常', '线索', '误导/危险', '局部答案', '更大谜面'],
    signalGroups: [
      signalGroup('anomaly', '异常', '不对 奇怪 失踪 尸 血 多了 少了 不见 陌生 异响 反锁 死'),
      signalGroup('clue', '线索', '线索 监控 指纹 脚印 照片 记录 录音 痕迹 证词 纸条 时间 号码'),
      signalGroup('danger', '误导或危险', '跟踪 脚步 威胁 撒谎 嫌疑 黑影 灭口 警告 熄灭 快跑 别动 暴露'),
      signalGroup('partial_answer', '局部答案', '原来 证明 排除 查到 对上 确认 承认 伪造 认出 所以 只有'),
      signalGroup(
        'larger_riddle',
        '更大的谜面',
        '是谁 为什么 另一个 还有人 不止 不是他 不是她 背后 下一个 当年 怎么会',
      ),
    ],
  },
}

/**
 * 系统 alone is no alias, as any office story may mention one; it is only a signal of 规则或任务. The
 * label 系统奇幻 still selects the profile, through 奇幻. 无限流 begins with a negating character, which
 * does no harm, because only the text before an alias is tested. Keep exactly one space between
 * the words: a doubled one would add an empty alias, which the search in genre and premise skips
 * but the count of mentions does not, so that nearly every character of the documents would count
 * for this genre.
 */
export const SYSTEM_FANTASY: GenreQualityProfile = {
  genreId: 'system_fantasy',
  label: '系统奇幻',
  aliases: words(
    '系统流 系统文 系统剧 系统逆袭 绑定系统 觉醒系统 签到系统 神级系统 玄幻 奇幻 仙侠 修仙 修真 异能 读心术 末世 末日 科幻 无限流 快穿',
  ),
  audiencePromise: '看主角摸清一套奇异的规则，用别人想不到的办法把有限的能力用到极处，换来看得见的成长和更大的世界。',
  openingEngines: [
    '危急时得到一个看似无用的能力',
    '任务的要求与眼前处境正相反',
    '测试结果出现不该有的异象',
    '只有主角看得见灾难倒计时',
  ],
  coreObstacleTypes: [
    '次数、冷却与消耗',
    '任务奖励与本心冲突',
    '等级和资源被人垄断',
    '能力暴露会招来争夺',
    '对手同样懂得利用规则',
  ],
  rewardUnits: [
    '发现一条规则的新用法',
    '能力在实事上得到验证',
    '付出之后的一次突破',
    '一个改变局势的奇观',
    '用奖励解决身边人的难处',
  ],
  hookTypes: [
    '奖励附带意外的条件',
    '任务目标变成自己人',
    '代价开始在身上显现',
    '出现第二个懂规则的人',
    '升级后看见原先看不见的威胁',
  ],
  episodeMustHave: ['一条与本集行动有关的规则或目标', '明确的限制或代价', '主角自己想出的用法', '拍得出来的结果'],
  hardFailSignals: [
    '遇险就临时发放恰好解围的新能力',
    '整集播报面板或讲解设定',
    '规则、等级和数值前后矛盾',
    '连续升级却没有代价，也不影响任何人和事',
  ],
  auditRubric: {
    softQuestions: [
      '观众能用一句话说出这条规则吗',
      '换个人拿到能力，也会这样用吗',
      '代价真的付了吗',
      '奇观有没有具体的画面和后果',
      '变强之后，新难题为什么仍然难',
    ],
  },
  deterministicChecks: {
    structureChain: ['规则/任务', '代价限制', '行动验证', '升级/奇观结果', '新危机'],
    signalGroups: [
      signalGroup('rule', '规则或任务', '系统 任务 规则 宿主 绑定 功法 试炼 血脉 异能 契约 程序 宗门'),
      signalGroup('limit', '代价或限制', '代价 消耗 冷却 惩罚 反噬 扣除 寿命 只能 上限 倒计时 耗尽 不足'),
      signalGroup('trial', '行动验证', '启动 使用 兑换 催动 施展 试 激活 运转 结印 炼 按下 注入'),
      signalGroup('wonder', '升级或奇观', '升级 突破 解锁 奖励 觉醒 完成 光 裂开 悬浮 愈合 异象 成功'),
      signalGroup('new_threat', '新的危机', '警告 警报 异常 失控 追杀 封印 降临 盯上 新任务 逼近 暴露'),
    ],
  },
}

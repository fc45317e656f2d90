// The standard for a project whose genre no other profile knows.
import type { GenreQualityProfile } from '../genre-types'
import { signalGroup } from './word-lists'

/**
 * With no evidence at all the three text searches find nothing, and the lookup by
 * FALLBACK_GENRE_ID ends here. So genreId must stay equal to that constant; otherwise the first
 * profile of the list would silently take this one's place. The single alias lets a project ask
 * for this standard by name. The signals are everyday words such as 要, 找 and 等, tied to no genre.
 * The last step of structureChain, 从结果长出新期待, has no signal group.
 */
export const GENERAL: GenreQualityProfile = {
  genreId: 'general_short_drama',
  label: '通用短剧',
  aliases: ['通用短剧'],
  audiencePromise:
    '很快看懂主角要什么、难在哪里，每集看到他的选择带来一个变化，得到本剧许诺的那种情绪，并想知道接下来的事。',
  openingEngines: [
    '一件正在发生且不能不管的麻烦',
    '身份与处境的强烈反差',
    '有期限的两难选择',
    '秘密在最不合适的场合露出一角',
  ],
  coreObstacleTypes: [
    '与主角争同一样东西的人',
    '时间、金钱或资格不足',
    '重要关系带来的顾忌',
    '信息不对等',
    '主角自己的弱点',
  ],
  rewardUnits: [
    '办成一件具体的事',
    '一次有来由的反击',
    '关系靠近或立场改变',
    '得知一条要紧的真相',
    '一个出自人物性格的笑点或泪点',
  ],
  hookTypes: ['证据翻出另一面', '两难选择摆到眼前', '来人改变局势', '胜利的代价上门', '一句话越过原有的关系'],
  episodeMustHave: [
    '开场就看得懂的目标或麻烦',
    '至少一次加码的阻力',
    '主角的选择及其结果',
    '一份情绪或信息回报',
    '从结果里长出的新期待',
  ],
  hardFailSignals: [
    '整集没有事件，首尾处境相同',
    '关键转折全靠巧合或临时设定',
    '人物为迁就情节违背已知的性格和信息',
    '主要剧情靠旁白转述',
  ],
  auditRubric: {
    softQuestions: [
      '能用一句话说出本集发生的变化吗',
      '转折是主角的行动造成的吗',
      '本剧的主卖点在哪一行兑现',
      '有没有删掉也不影响后文的场次',
      '结尾让观众问出的具体问题是什么',
    ],
  },
  deterministicChecks: {
    structureChain: ['有效入口', '阻力升级', '人物选择', '阶段回报', '从结果长出新期待'],
    signalGroups: [
      signalGroup('goal', '目标或麻烦', '要 必须 得去 怎么办 出事 来不及 帮 找 救 等'),
      signalGroup('obstacle', '阻力', '不行 不能 不许 别 拦 挡 堵 锁 逼 凭什么 休想 拒绝 除非'),
      signalGroup('choice', '人物选择', '决定 我来 我去 我不 答应 签 拿出 掏出 摘下 递 推开 转身 放下'),
      signalGroup('outcome', '阶段结果', '成了 到手 拿回 保住 原来 承认 松口 点头 接过 收下 让开 交出 赢 输 谢'),
    ],
  },
}

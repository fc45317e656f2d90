import { choice } from '@shared/values'
import { FALLBACK_GENRE_ID, GENRE_IDS, type GenreEmotionRhythmBaseline, type GenreId } from './genre-types'

const BASELINES: Record<GenreId, GenreEmotionRhythmBaseline> = {
  two_world_survival_business: {
    primaryEmotion: '生存改善、家庭受益与两界经营成就',
    rhythmPattern: '古代缺口→现代变现/采购→返古受益→规则或村社风险',
    lowPointAllowance: '允许短暂受困，但同一小故事卡内要出现物资、收入或家庭改善',
    phaseGoal: '两界能力持续转化为可见生活和经营升级',
  },
  farming_business_family: {
    primaryEmotion: '生存改善、烟火治愈与经营收获',
    rhythmPattern: '资源缺口→具体办法→可见产出→家庭/群像受益→新资源阻力',
    lowPointAllowance: '允许过程受阻，不允许连续多集只有吃苦而没有产出或受益',
    phaseGoal: '资源、经营规模和受益圈层逐级扩大',
  },
  family_ethics: {
    primaryEmotion: '现实痛感、尊严选择与关系清算',
    rhythmPattern: '具体不公→利益/责任账→公开选择→关系变化→现实后果',
    lowPointAllowance: '允许低声压的情绪场，但爆发后必须改变责任、利益或关系位置',
    phaseGoal: '让亲情债、责任账和尊严选择得到阶段性回收',
  },
  regret_romance: {
    primaryEmotion: '关系伤痛、尊严选择与有代价的追悔',
    rhythmPattern: '伤害证据→拒绝/离开→追悔付费→旧情拉扯→边界变化',
    lowPointAllowance: '可以持续虐，但不能用廉价道歉抹平伤害，也不能长期零关系变化',
    phaseGoal: '让追悔行动成本与既有伤害逐步匹配',
  },
  sweet_marriage: {
    primaryEmotion: '甜感、关系靠近与边界变化',
    rhythmPattern: '靠近→试探→误会/边界冲突→保护或示弱→关系位移',
    lowPointAllowance: '虐点和误会可以存在，但不能连续多集破坏主甜感且没有糖点回报',
    phaseGoal: '关系持续更近、更公开或更难退回原点',
  },
  rebirth_revenge: {
    primaryEmotion: '主动改命、信息优势与阶段反击',
    rhythmPattern: '旧命运节点→提前行动→局部改写→蝴蝶效应→新代价',
    lowPointAllowance: '允许受压蓄力，但每个小故事卡必须出现主动改命或新后果',
    phaseGoal: '让先知优势转成行动，并持续改写而非重复宣布重生',
  },
  male_power_fantasy: {
    primaryEmotion: '压迫后的能力兑现、身份回报与升级对抗',
    rhythmPattern: '具体受压→能力动作→局部打脸/护住目标→更强对手或代价',
    lowPointAllowance: '压迫可蓄力但不能连续多集只挨骂；兑现不能立刻被抹掉',
    phaseGoal: '能力、对手资格和回报规模同步升级',
  },
  suspense_thriller: {
    primaryEmotion: '不安、发现感、新认知与危险逼近',
    rhythmPattern: '异常→线索→误导/危险→局部答案→更大谜面',
    lowPointAllowance: '允许低外部冲突，但不能连续多集只有氛围而没有线索或认知变化',
    phaseGoal: '答案与新问题交替增长，反转保持可回看',
  },
  court_palace: {
    primaryEmotion: '策略博弈、证据翻面与权力位移',
    rhythmPattern: '规矩压制→证据/把柄→策略行动→权力变化→更深局势',
    lowPointAllowance: '允许布局，但不能连续只讲规矩而没有策略结果或位置变化',
    phaseGoal: '每轮博弈提升权力、信息或代价层级',
  },
  system_fantasy: {
    primaryEmotion: '规则发现、能力验证、升级与危机奇观',
    rhythmPattern: '规则/任务→代价限制→行动验证→升级/奇观结果→新危机',
    lowPointAllowance: '允许规则学习，但不能把说明书当推进，也不能无代价连续升级',
    phaseGoal: '能力边界、升级结果和责任风险共同抬升',
  },
  workplace_industry: {
    primaryEmotion: '专业能力、经营成果与组织位置升级',
    rhythmPattern: '行业任务→专业/制度动作→可验证结果→组织/利益变化→新交付压力',
    lowPointAllowance: '允许专业过程，但不能连续多集只有讨论方案而没有数据、产品或位置变化',
    phaseGoal: '任务难度、专业能力、资源和组织影响逐级扩大',
  },
  general_short_drama: {
    primaryEmotion: '按项目主卖点兑现爽、甜、痛、笑、惊、信息或关系回报',
    rhythmPattern: '有效入口→阻力升级→人物选择→阶段回报→从结果长出新期待',
    lowPointAllowance: '允许有功能的停顿，不允许连续多集只压不放或只有氛围没有变化',
    phaseGoal: '主情绪承诺持续兑现，目标、阻力、关系、信息或代价逐级升级',
  },
}

export function resolveGenreEmotionRhythmBaseline({ genreId }: { genreId: string }): GenreEmotionRhythmBaseline {
  return BASELINES[choice(genreId, GENRE_IDS, FALLBACK_GENRE_ID)]
}

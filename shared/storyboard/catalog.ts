import { isOneOf } from '@shared/values'

// The order of both catalogues is canonical: stored options are only accepted with their modules in this order.
// New rows may be inserted anywhere, but existing rows must keep their order.

export const STORYBOARD_GENRES = [
  { id: 'none', label: '不指定题材' },
  { id: 'urban-comeback', label: '都市逆袭' },
  { id: 'urban-supernatural', label: '都市异能' },
  { id: 'modern-romance', label: '现代言情' },
  { id: 'costume-romance', label: '古装言情' },
  { id: 'rebirth-revenge', label: '重生复仇' },
  { id: 'revenge-angst', label: '虐恋复仇' },
  { id: 'transmigration-satire', label: '穿书反套路' },
  { id: 'fantasy-cultivation', label: '玄幻修仙' },
  { id: 'history-power', label: '历史权谋' },
  { id: 'period-life', label: '年代生活' },
  { id: 'family', label: '家庭伦理' },
  { id: 'child-family', label: '萌宝亲情' },
  { id: 'comedy', label: '轻喜搞笑' },
  { id: 'mystery', label: '悬疑推理' },
  { id: 'rule-horror', label: '规则怪谈' },
  { id: 'apocalypse', label: '末世生存' },
  { id: 'road-survival', label: '公路求生' },
  { id: 'sci-fi-adventure', label: '科幻冒险' },
] as const

export const STORYBOARD_MODULES = [
  // Acting and dialogue
  { id: 'dialogue-closeup', label: '对白近景', hint: '关键台词给近景，说话人与听者的反应交替，口型和情绪都看得清。' },
  {
    id: 'dialogue-subtext-acting',
    label: '对白暗流',
    hint: '用抢话、停顿、改口和咽回去的半句话演出潜台词，适合试探与对峙。',
  },
  {
    id: 'micro-expression-acting',
    label: '微表情演技',
    hint: '把情绪落在眼睑、喉结、指尖的细小变化上，不靠大喊大叫。',
  },
  {
    id: 'deadpan-whiplash-acting',
    label: '冷脸反差喜剧',
    hint: '一本正经地铺垫，情绪急转弯后定格半拍；人物保持写实，不变形。',
  },
  { id: 'romantic-tension', label: '暧昧拉扯', hint: '用距离、呼吸和将触未触的动作积累心动，在最近的一刻收住。' },
  {
    id: 'child-protagonist',
    label: '萌宝视角',
    hint: '机位降到孩子的高度，动作和语气符合年龄，用大人的反应托出反差。',
  },
  {
    id: 'toon-slapstick-pack',
    label: '卡通夸张喜剧',
    hint: '反物理追逐、崩坏颜艺与 Q 版同框，笑点过后立即恢复原本造型。',
  },
  // Hooks and payoffs
  { id: 'opening-3s-hook', label: '黄金三秒', hint: '第一镜就抛出冲突、危机或反常画面，先留住观众，再交代来由。' },
  { id: 'hero-moment', label: '高光登场', hint: '从局部到全貌，配合仰拍与卡点，拍出主角登场、救场和控场的一刻。' },
  { id: 'aura-suppression', label: '气场压制', hint: '主角几乎不动，用灯闪、衣摆、地面和对手的失态显出压迫感。' },
  { id: 'identity-reveal', label: '身份揭晓', hint: '先给证据，再给认出的人，最后给全场，让身份反转一步步落地。' },
  { id: 'crowd-slap-chain', label: '群像打脸', hint: '嘲讽者由近及远依次变脸，用阶梯式反应把爽点推到全场鸦雀无声。' },
  // Action and spectacle
  { id: 'action-montage', label: '动作蒙太奇', hint: '把打斗与斗法拆成起势、交锋、受力、结果，方向连贯，胜负分明。' },
  { id: 'ability-transform', label: '异能与变身', hint: '按征兆、爆发、环境反应、定型的顺序呈现觉醒、变身与法相。' },
  {
    id: 'xianxia-cultivation',
    label: '修炼突破',
    hint: '把灵气运转、破境与渡劫变成看得见的过程，突破前后有明确变化。',
  },
  { id: 'scale-reveal', label: '尺度揭示', hint: '从人物拉到全景，借参照物显出巨物、军阵或废墟的真实体量。' },
  { id: 'chase-stealth-tension', label: '追逐与潜行', hint: '交代双方距离、盲区与出口，在奔逃和屏息之间切换节奏。' },
  { id: 'vehicle-continuity', label: '载具连续性', hint: '固定座位、行驶方向与车况，车内外镜头切换时不跳位、不反向。' },
  { id: 'resource-search', label: '搜集与经营', hint: '用发现、动手、成果三步拍囤货、基建和手艺，让收获一眼可见。' },
  // Suspense and inner life
  {
    id: 'dramatic-irony-suspense',
    label: '信息差悬念',
    hint: '让观众先看见威胁，人物却毫无察觉，把紧张感留到揭破之前。',
  },
  { id: 'rule-anomaly', label: '规则异变', hint: '先亮出规则，再让日常画面出现一处不对劲，触犯之后给出代价。' },
  { id: 'subjective-zoom', label: '主观变焦', hint: '在认知被颠覆的瞬间急推或滑动变焦，让观众与人物同时愣住。' },
  { id: 'flashback', label: '回忆闪回', hint: '借相似的动作或物件进出回忆，用色调区分前世今生，点到即回。' },
  { id: 'inner-theater', label: '内心小剧场', hint: '把脑补和盘算演成一小段想象画面，再切回现实形成反差。' },
  { id: 'mind-read', label: '读心与心声', hint: '心声响起时嘴不动，镜头交给听见的人，突出表里不一。' },
  // Text and interfaces in the picture
  {
    id: 'screen-text',
    label: '允许必要的画面文字',
    hint: '短信、文书和证据只露关键字句，留足阅读时间，再接人物反应。',
  },
  { id: 'private-chat', label: '私聊消息', hint: '聊天气泡逐条出现，分清谁发谁收，与打字、迟疑的表演穿插。' },
  { id: 'voice-call', label: '语音通话', hint: '分清电话两端的空间与音色，只闻其声的一方不进入画面。' },
  { id: 'public-channel', label: '公屏与直播', hint: '用群聊、评论和在线人数的变化表现舆论，只突出推动剧情的几条。' },
  { id: 'barrage-system', label: '剧透弹幕', hint: '弹幕飘进人物的世界，写明谁看得见，以及看见之后如何改变选择。' },
  { id: 'system-interface', label: '系统面板', hint: '任务、奖励和数值用统一样式的面板呈现，一次只讲一条信息。' },
  { id: 'pixel-game', label: '像素游戏', hint: '用像素画面表现游戏世界，操作与结果一一对应，和现实画风分开。' },
  // Staging and editing
  {
    id: 'spatial-blocking-protocol',
    label: '多人站位调度',
    hint: '先定站位、视线与轴线，再排正反打，多人同场也不串位、不越轴。',
  },
  { id: 'parallel-crosscut', label: '平行交叉剪辑', hint: '同时发生的几条线交替推进，越切越短，在同一个节点汇合。' },
  {
    id: 'high-density-montage',
    label: '高密度速览',
    hint: '用一组少对白的短镜头带过前史、成长或日常，每一镜都有新信息。',
  },
  { id: 'picture-in-picture', label: '画中画', hint: '主画面与小窗同时呈现两个视点，适合监控、连线和两地反应。' },
  {
    id: 'sound-bridge-counterpoint',
    label: '声音桥与声画对位',
    hint: '让声音先到或延后，用耳鸣、骤静和声画反差完成转场与冲击。',
  },
  {
    id: 'creative-pov-transition',
    label: '创意视点与转场',
    hint: '用物内视点、遮挡擦除或跟随抛射物衔接场景，只用在关键转折。',
  },
] as const

export type StoryboardGenreId = (typeof STORYBOARD_GENRES)[number]['id']
export type StoryboardModuleId = (typeof STORYBOARD_MODULES)[number]['id']

/** Stands for the emotion level "extreme" in the module lists of plans and batches; never selectable. */
export const EMOTION_IMPACT_ROUTE = 'emotion-impact'
export type StoryboardRouteId = StoryboardModuleId | typeof EMOTION_IMPACT_ROUTE

export const STORYBOARD_GENRE_IDS: readonly StoryboardGenreId[] = STORYBOARD_GENRES.map(({ id }) => id)
export const STORYBOARD_MODULE_IDS: readonly StoryboardModuleId[] = STORYBOARD_MODULES.map(({ id }) => id)
export const STORYBOARD_ROUTE_IDS: readonly StoryboardRouteId[] = [...STORYBOARD_MODULE_IDS, EMOTION_IMPACT_ROUTE]

/** Module ids of earlier versions and their successors; null for a retired one. */
export const LEGACY_STORYBOARD_MODULE_ALIASES: Readonly<Record<string, StoryboardRouteId | null>> = Object.freeze({
  'phone-chibi': 'private-chat',
  'comedy-reaction': 'deadpan-whiplash-acting',
  'past-present-contrast': 'flashback',
  'shop-craft-montage': 'resource-search',
  'micro-tension-closeup': 'romantic-tension',
  'guoman-romance-pull': 'romantic-tension',
  'xianxia-spectacle-fight': 'action-montage',
  'xianxia-extreme-vfx': 'ability-transform',
  'guoman-emotion-swing': EMOTION_IMPACT_ROUTE,
  'model-beat': 'hero-moment',
  'livestream-room': 'public-channel',
  'toon-physics-chase': 'toon-slapstick-pack',
  'extreme-gag-morph': 'toon-slapstick-pack',
  'chibi-contrast-scale': 'toon-slapstick-pack',
  'no-gore': null,
  'motivated-light': null,
  'directed-gaze': null,
  'day-night': null,
  'crowd-background': null,
  'simple-costume': null,
  'advanced-camera': null,
})

/** Seconds of one video segment; always texts. */
export const STORYBOARD_DURATIONS = ['15', '20', '30', '45'] as const
export type StoryboardDuration = (typeof STORYBOARD_DURATIONS)[number]

export const STORYBOARD_SOURCE_MODES = ['novel', 'screenplay'] as const
export const STORYBOARD_DIALOGUE_MODES = ['verbatim', 'adapted'] as const
export const STORYBOARD_STYLES = ['native', 'q-expression', 'abstract-performance', 'manic-performance'] as const

/** The production dimensions that options carry only when they were chosen; `label` names one in error messages. */
export const optionalChoices = [
  {
    field: 'wildCameraLevel',
    contextKey: 'scriptSplitStoryboardWildCameraLevel',
    values: ['off', 'accent', 'balanced', 'full'],
    label: '运镜档位',
  },
  {
    field: 'emotionImpactLevel',
    contextKey: 'scriptSplitStoryboardEmotionImpactLevel',
    values: ['off', 'restrained', 'extreme'],
    label: '情绪冲击力度',
  },
  {
    field: 'aspectRatio',
    contextKey: 'scriptSplitStoryboardAspectRatio',
    values: ['auto', '9:16', '16:9'],
    label: '目标画幅',
  },
  {
    field: 'productionMedium',
    contextKey: 'scriptSplitStoryboardProductionMedium',
    values: ['auto', 'live-action', 'comic-3d', 'comic-2d'],
    label: '作品载体',
  },
  {
    field: 'audioPolicy',
    contextKey: 'scriptSplitStoryboardAudioPolicy',
    values: ['no-bgm', 'editor-lyric-bgm', 'accent-beat', 'full-bgm'],
    label: '声音策略',
  },
  {
    field: 'shotPacing',
    contextKey: 'scriptSplitStoryboardShotPacing',
    values: ['classic', 'fast-cut', 'acting-long-take'],
    label: '切镜节奏',
  },
] as const

export type StoryboardChoices = {
  [Row in (typeof optionalChoices)[number] as Row['field']]?: Row['values'][number]
}

/** Host and interface compare this text to find out that they run different versions. */
export const STORYBOARD_OPTIONS_CONTRACT = JSON.stringify({
  genres: STORYBOARD_GENRE_IDS,
  modules: STORYBOARD_MODULE_IDS,
  durations: STORYBOARD_DURATIONS,
  choices: Object.fromEntries(optionalChoices.map(({ field, values }) => [field, values])),
})

/** `hostContract` comes with the skill scan. */
export function assertStoryboardRuntimeCompatible(hostContract: unknown): void {
  if (hostContract === STORYBOARD_OPTIONS_CONTRACT) return
  throw new Error('分镜界面与后台版本不同步，请保存后重启应用；已选配置会保留，无需重新勾选。')
}

export function isStoryboardDuration(value: unknown): value is StoryboardDuration {
  return isOneOf(value, STORYBOARD_DURATIONS)
}

export function isLegacyStoryboardModuleId(value: unknown): value is string {
  return typeof value === 'string' && Object.hasOwn(LEGACY_STORYBOARD_MODULE_ALIASES, value)
}

export function isKnownStoryboardModuleId(value: unknown): value is string {
  return isOneOf(value, STORYBOARD_ROUTE_IDS) || isLegacyStoryboardModuleId(value)
}

/** The successor of an old id (null when it is retired); any other value as it is. */
export function currentStoryboardModuleId(value: unknown): unknown {
  return isLegacyStoryboardModuleId(value) ? LEGACY_STORYBOARD_MODULE_ALIASES[value] : value
}

/** The catalogue modules and the emotion route among `ids`, once each, in canonical order. */
export function orderStoryboardRoutes(ids: readonly unknown[]): StoryboardRouteId[] {
  return STORYBOARD_ROUTE_IDS.filter((id) => ids.includes(id))
}

import { choice, trimmedText } from '@shared/values'
import { STORYBOARD_GENRE_IDS, type StoryboardGenreId } from '../catalog'
import type { GenreDefaultRecipe } from './types'

// At most five modules each, since every module lengthens the request. None asks for the long take, which older
// skills refuse.
export const GENRE_DEFAULT_RECIPES: Readonly<Record<StoryboardGenreId, Omit<GenreDefaultRecipe, 'genre'>>> = {
  none: {
    modules: [],
    wildCameraLevel: 'off',
    emotionImpactLevel: 'off',
    shotPacing: 'classic',
    summary: '不预设题材手法，镜头跟着原文走。',
  },
  'urban-comeback': {
    modules: ['opening-3s-hook', 'identity-reveal', 'crowd-slap-chain', 'hero-moment', 'subjective-zoom'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'extreme',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '开场先受辱，亮身份时卡重拍，再让嘲讽过的人挨个变脸。',
  },
  'urban-supernatural': {
    modules: ['opening-3s-hook', 'ability-transform', 'aura-suppression', 'action-montage', 'hero-moment'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'extreme',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '日常里先露异兆，出手前压住全场，交锋短而狠，胜负一眼看清。',
  },
  'modern-romance': {
    modules: ['romantic-tension', 'micro-expression-acting', 'dialogue-closeup', 'sound-bridge-counterpoint'],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'restrained',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '近景接住眼神和小动作，心动时抽掉环境声，在最近的一刻收住。',
  },
  'costume-romance': {
    modules: ['romantic-tension', 'micro-expression-acting', 'dialogue-closeup', 'flashback'],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'extreme',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '礼数之内拍克制，借信物带出旧事，把浓烈留给定情与诀别。',
  },
  'rebirth-revenge': {
    modules: ['opening-3s-hook', 'flashback', 'identity-reveal', 'crowd-slap-chain', 'hero-moment'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'extreme',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '前世惨局几镜带过，今生同一场面换个结果，当众一笔笔清算。',
  },
  'revenge-angst': {
    modules: ['romantic-tension', 'dialogue-subtext-acting', 'micro-expression-acting', 'flashback', 'identity-reveal'],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'restrained',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '话里藏刀，脸上不露；用旧日的甜反衬今日的狠，真相留到最后揭。',
  },
  'transmigration-satire': {
    modules: ['opening-3s-hook', 'inner-theater', 'system-interface', 'screen-text', 'toon-slapstick-pack'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'off',
    shotPacing: 'fast-cut',
    audioPolicy: 'no-bgm',
    summary: '先照套路演，再用脑内小剧场和系统提示拆台，包袱一响就切走。',
  },
  'fantasy-cultivation': {
    modules: ['xianxia-cultivation', 'aura-suppression', 'action-montage', 'scale-reveal', 'ability-transform'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'extreme',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '境界差距靠威压显出来，斗法有起势有结果，破境时拉开天地尺度。',
  },
  'history-power': {
    modules: [
      'dialogue-subtext-acting',
      'spatial-blocking-protocol',
      'micro-expression-acting',
      'dramatic-irony-suspense',
      'scale-reveal',
    ],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'restrained',
    shotPacing: 'classic',
    summary: '用站位分尊卑，用停顿藏杀机；观众先看见局，再看谁走进去。',
  },
  'period-life': {
    modules: ['dialogue-closeup', 'micro-expression-acting', 'resource-search', 'high-density-montage'],
    wildCameraLevel: 'off',
    emotionImpactLevel: 'restrained',
    shotPacing: 'classic',
    summary: '机位平稳，多拍手上的活计和饭桌上的脸色，日子变好用一组短镜带过。',
  },
  family: {
    modules: ['dialogue-closeup', 'dialogue-subtext-acting', 'micro-expression-acting', 'spatial-blocking-protocol'],
    wildCameraLevel: 'off',
    emotionImpactLevel: 'restrained',
    shotPacing: 'classic',
    audioPolicy: 'no-bgm',
    summary: '一屋子人先排清谁站哪边，争吵时多给听的人，让沉默比台词更重。',
  },
  'child-family': {
    modules: ['child-protagonist', 'dialogue-closeup', 'identity-reveal', 'deadpan-whiplash-acting'],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'restrained',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '机位降到孩子的高度，童言配大人的愣神，认亲的一刻慢下来。',
  },
  comedy: {
    modules: ['deadpan-whiplash-acting', 'inner-theater', 'dialogue-closeup', 'sound-bridge-counterpoint'],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'off',
    shotPacing: 'fast-cut',
    audioPolicy: 'no-bgm',
    summary: '一本正经地铺垫，急转之后留半拍给反应，笑点靠骤静和现场声。',
  },
  mystery: {
    modules: [
      'opening-3s-hook',
      'dramatic-irony-suspense',
      'micro-expression-acting',
      'identity-reveal',
      'sound-bridge-counterpoint',
    ],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'restrained',
    shotPacing: 'classic',
    audioPolicy: 'no-bgm',
    summary: '疑点开场，线索都让观众看见；破绽藏在表情里，声音比真相先到。',
  },
  'rule-horror': {
    modules: ['opening-3s-hook', 'rule-anomaly', 'screen-text', 'dramatic-irony-suspense', 'subjective-zoom'],
    wildCameraLevel: 'accent',
    emotionImpactLevel: 'restrained',
    shotPacing: 'fast-cut',
    audioPolicy: 'no-bgm',
    summary: '先让人读清规则，再在日常里放一处不对劲，越安静越吓人。',
  },
  apocalypse: {
    modules: ['opening-3s-hook', 'resource-search', 'chase-stealth-tension', 'scale-reveal', 'action-montage'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'restrained',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '大全景交代灾变，囤货拍出踏实感，逃生时始终看得清距离和出口。',
  },
  'road-survival': {
    modules: ['vehicle-continuity', 'resource-search', 'public-channel', 'screen-text', 'chase-stealth-tension'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'restrained',
    shotPacing: 'fast-cut',
    audioPolicy: 'no-bgm',
    summary: '车向和座位不乱，每次停车都有收获与风险，用公屏对照别人的处境。',
  },
  'sci-fi-adventure': {
    modules: ['scale-reveal', 'system-interface', 'screen-text', 'parallel-crosscut', 'creative-pov-transition'],
    wildCameraLevel: 'balanced',
    emotionImpactLevel: 'restrained',
    shotPacing: 'fast-cut',
    audioPolicy: 'accent-beat',
    summary: '以人的渺小衬出奇观，设定交给界面去讲，危机时几条线交叉倒数。',
  },
}

export function normalizePresetGenre(value: unknown): StoryboardGenreId {
  return choice(trimmedText(value), STORYBOARD_GENRE_IDS, 'none')
}

/** A copy, which the caller may change. */
export function resolveGenreDefaultRecipe(value: unknown): GenreDefaultRecipe {
  const genre = normalizePresetGenre(value)
  const recipe = GENRE_DEFAULT_RECIPES[genre]
  return { genre, ...recipe, modules: [...recipe.modules] }
}

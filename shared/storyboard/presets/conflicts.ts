import { describeMedium } from '@shared/visual-style/style-prompts'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import type { StoryboardModuleId } from '../catalog'
import { isOfMedium } from '../present-style'
import type { DirectorPreset } from './types'

type Selection = Pick<
  DirectorPreset,
  'modules' | 'style' | 'productionMedium' | 'emotionImpactLevel' | 'wildCameraLevel' | 'audioPolicy'
>

/** Tips for choices that pull against each other or the project's style. They only advise: nothing is refused or changed. */
export function detectStoryboardConflicts(state: Selection, profile?: VisualStyleProfile | null): string[] {
  const { modules, style, productionMedium, emotionImpactLevel, wildCameraLevel, audioPolicy } = state
  const has = (...anyOf: StoryboardModuleId[]) => anyOf.some((id) => modules.includes(id))
  const isLive = productionMedium === 'live-action'
  const isExaggerated = style === 'manic-performance' || style === 'q-expression'
  const rules: [holds: boolean, tip: string][] = [
    [
      !!profile && !isOfMedium(profile, productionMedium),
      `项目现在的画风是${profile && describeMedium(profile)}，作品载体选的不是：分镜会按所选的载体写。要跟随项目，请选“跟随剧情”。`,
    ],
    [
      has('micro-expression-acting', 'deadpan-whiplash-acting') && (isExaggerated || has('toon-slapstick-pack')),
      '微表情或写实冷幽默与Q版、癫狂表演或卡通闹剧同时启用：请为对应段落明确切换风格，并在下一段恢复一致表现。',
    ],
    [isLive && isExaggerated, '真人实拍搭配夸张表演：仅所选表演段落使用漫画化处理，其余镜头保持真实光影与人体调度。'],
    [
      isLive && emotionImpactLevel === 'extreme',
      '真人实拍搭配极端情绪：将主观风格化视效限定在明确的情绪节点，随后回到实拍光影，不改写真实天气与剧情。',
    ],
    [
      isLive && emotionImpactLevel === 'restrained' && has('subjective-zoom'),
      '真人实拍与克制情绪搭配主观变焦：仅在事实冲击点短促改变空间感，随后恢复稳定的实拍视点。',
    ],
    [
      isLive && has('xianxia-cultivation', 'ability-transform', 'aura-suppression'),
      '真人实拍已选择高规格奇幻表现：依据原文和现场条件控制法术、异能与环境反馈，优先保持可执行的实拍连续性。',
    ],
    [
      wildCameraLevel === 'full' && has('dialogue-closeup'),
      '全程狂野与对话中近景同时启用：运动落点需保持人物表情清晰。',
    ],
    [
      wildCameraLevel === 'off' && emotionImpactLevel === 'extreme',
      '常规运镜搭配极端情绪：以画面与人物反应交付冲击，运镜仍按常规。',
    ],
    [
      audioPolicy === 'no-bgm' && has('hero-moment'),
      '人物高光使用纯拟音无BGM：可用动作声、环境声与停顿完成重拍，不自动加入配乐。',
    ],
    [
      audioPolicy === 'editor-lyric-bgm' && has('hero-moment'),
      '人物高光与剪映配乐建议并用：卡点建议保持为后期提示，生成片段仍遵守对白和现场声策略。',
    ],
    [
      !has('screen-text') && has('system-interface', 'public-channel', 'rule-anomaly', 'barrage-system'),
      '已选择系统、公屏、规则或弹幕模块但未允许画面文字：默认通过视线、原有声音或动作交付信息；需要可读文字时请同时勾选“允许必要的画面文字”。',
    ],
  ]
  return rules.filter(([holds]) => holds).map(([, tip]) => tip)
}

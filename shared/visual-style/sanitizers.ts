// Image models take some words as shortcuts: coarse cloth and patina for shabby pictures, earth tones for a muddy
// palette, 写实 for a photograph. Positive prompt texts get neutral design wording in their place.
import type { VisualStyleProfile, VisualStyleRenderMode } from './types'
import { type RewriteTable, rewrite } from './word-patterns'

export const EXPLICIT_CUSTOM_DISTRESS_STYLE_RE = /废土|做旧|破败|破旧|脏污|泥泞|战损|grunge|distressed|weathered/
export const EXPLICIT_CUSTOM_EARTH_PALETTE_RE = /灰绿|土褐|土色|大地色|灰白(?:色|主色|基调)|低饱和(?:大地|土色)/
const CUSTOM_STYLE_NEGATION_RE = /不要|不得|禁止|避免|拒绝|不能|不做|不使用|不采用|不因|并非|无需|无须|排除/
const CHARACTER_COSTUME_DAMAGE_RE =
  /破旧|破烂|老旧|陈旧|褪色|磨损|毛边|补丁|污渍|泥点|泥痕|泥渍|泥土|尘土|干泥|药渍|菜渍|脏污|邋遢/g
const NEGATED_SCENE_STYLE_PREFIX_RE =
  /(?:不|非|无|未|勿|莫|别|禁止|避免|排除|拒绝|防止|切勿|不得|不能|不要|不应|并非|不是)[^。；，,\r\n]{0,16}$/
const NEGATION_REACH = 24

const WASHED_PALE = [/洗得略?[发泛]白|洗到发白|洗旧/g, '色泽清晰、维护良好'] as const
// 破旧, 老旧 and 陈旧 go as whole words: replacing their 旧 alone would leave "破维护良好的衣". 依旧 means "still".
const OLD_GARMENT = [/(?<![依仍照])[破老陈]?旧(?=皮革|鞋|衣|衫|褂|袄|裤|围裙|道袍|弟子服)/g, '维护良好的'] as const
const GREY_GREEN = [/灰绿色?/g, '清晰青绿色'] as const

/** 布 also begins words of its own: 布艺, 布置, 布娃娃, 布满. */
const CLOTH = '布(?![艺置局景告满防阵线丁施])'
const OWN_WORD_ENDS = '(?=$|[\\s，。；、,.;:：()（）的]|[条块片]|料(?!子))'
const BASE_REWRITES: RewriteTable = [
  // Not the 黄泥冈 of a tale.
  [/黄泥(?=[墙地土砖坯路屋灶灰小的]|$|[\s，。；、,.;])/g, '传统土质材料'],
  // 青灰瓦 are tiles in 青灰, and a 灰瓦罐 is a jar.
  [/(?<![青深浅银铁黛])灰瓦(?![罐盆缸楞])/g, '传统瓦面'],
  [
    new RegExp(
      `粗布麻衣|粗布衣裙|(?:粗|(?<![亚芝麻])麻|(?<!诸)葛)${CLOTH}|(?<![依仍照老陈破怀仿新])旧布${OWN_WORD_ENDS}`,
      'g',
    ),
    '天然纤维织物',
  ],
]

const APPEARANCE_REWRITES: RewriteTable = [
  WASHED_PALE,
  [/半旧|发旧/g, '维护良好'],
  [/年代感(?:很重|浓重|强烈)?/g, '时代准确且款式不过时'],
  [/质朴|朴素/g, '自然且有基本设计'],
  OLD_GARMENT,
  [CHARACTER_COSTUME_DAMAGE_RE, '维护完好'],
  GREY_GREEN,
  [/土褐色?/g, '自然棕色'],
]

const MODERN_RURAL_REWRITES: RewriteTable = [
  [/服装首先服务穿越、劳作和生活动作/g, '服装首先服务角色身份、正常日常生活与具体剧情动作'],
  [/现实一界使用棉麻、针织、帆布、维护良好的皮革等哑光材质/g, '现实一界使用平整现代面料与清晰搭配层次'],
  [/棉麻/g, '平整现代面料'],
  [/[黑灰蓝旧]?布鞋|千层底鞋|解放鞋/g, '简洁现代日常鞋履'],
  [/[黑灰蓝]布裤/g, '合体直筒裤'],
  [/(?:靛蓝|碎花|蓝|花)布(?=衫|褂|罩衫|夹袄|短袄)/g, '配色清晰的现代面料'],
  [/斜襟(?:衫|罩衫|短褂)|布褂子?|夹袄|短袄/g, '剪裁合体的现代上装'],
]

const DISTRESS_REWRITES: RewriteTable = [
  WASHED_PALE,
  OLD_GARMENT,
  [/(?:局部|少量)[尘泥]土|[尘泥]土(?:痕迹|附着)|泥点|补丁/g, '表面洁净、维护良好'],
  [/(?:自然|轻微|局部|少量)?(?:风化|斑驳|包浆|做旧)(?:痕迹|纹理|效果)?/g, '整洁完整的材质层次'],
]

const EARTH_PALETTE_REWRITES: RewriteTable = [
  GREY_GREEN,
  [/泥?土褐色?/g, '自然棕色'],
  [/低饱和的?大地色/g, '层级清晰的自然综合色彩'],
]

const PORE_KINDS = '(?:柔和|细腻|真实|清晰|可见|摄影级)'
const SKIN_REWRITES: RewriteTable = [
  [/(?:自然)?真人肤色逻辑/g, '动画电影式自然肤色逻辑'],
  [/真实皮肤(?:纹理|质感)?/g, '动画电影式概括皮肤质感'],
  // Pores that are denied already stay: the replacement is a denial too, and two would ask for pores.
  [
    new RegExp(`(?<!(?:无|没有|不要|不见|避免|禁止|不出现|不使用)${PORE_KINDS}{0,3})${PORE_KINDS}?毛孔`, 'g'),
    '无可见摄影级毛孔的概括化细腻皮肤表面',
  ],
  [/皮肤扫描|扫描级皮肤/g, '动画化皮肤着色'],
]

/** Repairs of what earlier rewrites left in saved descriptions. */
const SCENE_DESCRIPTION_REPAIRS: RewriteTable = [
  [/功能克制且具有完整设计空间与物理规律可信/g, '功能克制且空间逻辑可信'],
  [/空间与物理规律可信/g, '空间逻辑可信'],
  [/功能克制且具有完整设计/g, '功能克制'],
]

// A word for the style stands alone or before what it qualifies: 书写实录, 仿真实验室 and 真实之眼神殿 hold it by accident,
// and 写实风格的海报 hangs on the wall.
const AS_STYLE =
  '(?!的?(?:风格的?)?[^，。；]{0,4}(?:画(?![面风法质])|肖像|海报|照片|雕[像塑]))(?=$|[\\s，。；、：,.;:()（）感且]|主义|的?(?:风格|质感|材质|材料|纹理|细节|光影|光线|场景|空间|环境|建筑|陈设))'

// 半写实 names the animated medium itself.
const SCENE_REALISM_REWRITES: RewriteTable = [
  [/朴素真实|真实朴素/g, '功能克制且空间逻辑可信'],
  [/(?<!半)超?写实材质逻辑/g, '材质与空间规律可信'],
  [/真实尺度的/g, '尺度可信的'],
  [/真实尺度/g, '正文规定的可信尺度'],
  [/真实比例的/g, '比例可信的'],
  [/真实比例/g, '可信比例'],
  [/真实功能/g, '功能关系可信'],
  [new RegExp(`(?<![半描])超?写实${AS_STYLE}`, 'g'), '材质与空间规律可信'],
  [/朴素|简朴/g, '功能克制'],
  [new RegExp(`真实${AS_STYLE}`, 'g'), '空间逻辑可信'],
]

export function sanitizeImageGenerationPrompt(text: string): string {
  return rewrite(text, BASE_REWRITES)
}

export function sanitizeCharacterPromptSource(text: string): string {
  return sanitizeImageGenerationPrompt(text).replaceAll('土布', '织造均匀、收边完整的时代适配面料')
}

export function sanitizeCharacterAppearancePromptText(text: string, modernRural = false): string {
  const appearance = rewrite(sanitizeCharacterPromptSource(text), APPEARANCE_REWRITES)
  return modernRural ? rewrite(appearance, MODERN_RURAL_REWRITES) : appearance
}

interface PositiveTextOptions {
  /** The text describes a character. */
  character?: boolean
  allowDistress?: boolean
  allowEarthPalette?: boolean
}

export function sanitizeCustomVisualStylePositiveText(
  text: string,
  { character, allowDistress, allowEarthPalette }: PositiveTextOptions = {},
): string {
  const base =
    character && !allowDistress ? sanitizeCharacterAppearancePromptText(text) : sanitizeImageGenerationPrompt(text)
  return rewrite(base, [
    [/质朴|朴素/g, '自然克制且有完整设计'],
    ...(allowDistress ? [] : DISTRESS_REWRITES),
    ...(allowEarthPalette ? [] : EARTH_PALETTE_REWRITES),
  ])
}

export function sanitizeCharacterSkinPrompt(text: string, renderMode: VisualStyleRenderMode): string {
  return renderMode === 'live-action' ? text : rewrite(text, SKIN_REWRITES)
}

/** Replaces each match of a global pattern without groups, unless its own clause negates it. */
export function replacePositiveSceneStyleTerm(text: string, pattern: RegExp, replacement: string): string {
  return text.replace(pattern, (match: string, offset: number) => {
    const before = text.slice(Math.max(0, offset - NEGATION_REACH), offset)
    return NEGATED_SCENE_STYLE_PREFIX_RE.test(before) ? match : replacement
  })
}

/** For the scene prompts of stylized 3D projects. */
export function sanitizeSceneVisualDescriptionText(text: string): string {
  return SCENE_REALISM_REWRITES.reduce(
    (current, [pattern, replacement]) => replacePositiveSceneStyleTerm(current, pattern, replacement),
    rewrite(text, SCENE_DESCRIPTION_REPAIRS),
  )
}

/** The clauses of the user's constraint that do not deny the intent. */
export function positiveCustomStyleConstraint(constraint: string, intent: RegExp): string {
  return constraint
    .split(/[，。；,;\r\n]+|但是?/)
    .map((clause) => clause.trim())
    .filter((clause) => clause && !(CUSTOM_STYLE_NEGATION_RE.test(clause) && intent.test(clause)))
    .join('\n')
}

/** Which of the rewritten looks the user's constraint asks for in so many words. */
export function explicitStyleWishes(constraint: string): { allowDistress: boolean; allowEarthPalette: boolean } {
  const asksFor = (intent: RegExp) => intent.test(positiveCustomStyleConstraint(constraint, intent))
  return {
    allowDistress: asksFor(EXPLICIT_CUSTOM_DISTRESS_STYLE_RE),
    allowEarthPalette: asksFor(EXPLICIT_CUSTOM_EARTH_PALETTE_RE),
  }
}

/** The profile from which a scene image prompt is compiled: no wear and dirt that the user did not ask for. */
export function sceneSafeProfile(profile: VisualStyleProfile): VisualStyleProfile {
  if (profile.renderMode !== 'stylized-3d' || explicitStyleWishes(profile.styleConstraint).allowDistress) return profile
  const safe = (text: string) => sanitizeCustomVisualStylePositiveText(text, { allowEarthPalette: true })
  const { scene } = profile
  return {
    ...profile,
    sharedPrompt: safe(profile.sharedPrompt),
    scene: {
      ...scene,
      prompt: safe(scene.prompt),
      lighting: safe(scene.lighting),
      palette: safe(scene.palette),
      atmosphere: safe(scene.atmosphere),
      camera: safe(scene.camera),
    },
  }
}

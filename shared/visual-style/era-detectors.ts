// These words state a setting. Things are left out on purpose: a time traveller's phone does not make a palace modern.
// A place stands here only when a match rule knows it too, because a stated era hides the project's era from the scene.
import { anyOf } from './word-patterns'

// 李明朝她走去 names no dynasty, the 皇宫酒店 is no palace, and a year of birth or founding dates no scene.
const NOT_A_DIRECTION = '(?![着向他她我你门窗前])'
const NOT_A_BUSINESS = '(?!井|大?酒店|饭店|会所|小区|景区|遗址|博物)'
const NOT_AN_ORIGIN = '(?!出?生|创|成立|建|产)'

export const ANCIENT_ERA_RULE = anyOf(
  '古代(?!字画|文物|瓷器|名画|藏品|史)|古装|古风|古言|架空历史|皇朝|朝廷|宫廷|宫斗|宅斗',
  `[王秦汉隋唐宋元明清]朝${NOT_A_DIRECTION}${NOT_A_BUSINESS}`,
  '[汉唐宋明清]代(?:背景|时期|[初末]年)|先秦|春秋战国|三国时期|魏晋|南北朝|[东西]汉|[南北]宋|(?:贞观|洪武|永乐|康熙|乾隆)年间',
  '武侠|仙侠|修仙|修真|玄幻|洪荒',
  `(?:皇宫|王宫|朝殿|朝堂|金銮|御书房|侯府|王府|国公府|丞相府|将军府|县衙|衙门|镖局|宗门)${NOT_A_BUSINESS}`,
)

// 当代家主 and 当代圣女 are the present holders of a title, in any era.
const PRESENT_DAY = '当代(?!家主|族长|掌门|宗主|门主|圣|传人|弟子|天骄|大儒)|二十一世纪|21世纪|20[0-3]\\d年'

export const MODERN_ERA_RULE = anyOf(
  PRESENT_DAY,
  '(?<![展呈体表出发实])现代|都市|现言|职场|商战|总裁|娱乐圈|互联网|乡村振兴|新农村',
  '写字楼|直播间|高铁站|航站楼',
)

export const RETRO_PERIOD_RULE = anyOf(
  '年代(?:文|剧|生活|题材)|[五六七八九]十年代|[5-9]0年代|[五六七八九][零〇](?![后一二三四五六七八九])',
  `(?:19[5-9]\\d|一九[五六七八九].)年${NOT_AN_ORIGIN}`,
  '改革开放初|千禧年|知青|供销社|生产队|人民公社|国营(?:饭店|工厂|商店)|粮票',
)

export const REPUBLIC_PERIOD_RULE = anyOf(
  `(?:19[1-4]\\d|一九[一二三四].)年${NOT_AN_ORIGIN}`,
  '(?<!人)民国|北洋|抗战时期|租界|十里洋场|少帅|督军府|巡捕房',
)

// Never 未来 alone, which is mostly somebody's future husband.
export const FUTURE_DESIGN_RULE = anyOf(
  '近未来|未来(?:世界|都市|城市|社会|科技|时代)|科幻|sci-?fi|公元2[1-9]\\d\\d年|20[4-9]\\d年',
  '星际|星舰|太空(?:站|舱|城|基地|港)|空间站|宇宙飞船|机甲',
)

export const CYBERPUNK_RULE = anyOf('赛博|cyberpunk')

export const FOLK_DESIGN_RULE = anyOf(
  '民俗(?:悬疑|恐怖|惊悚|怪谈|禁忌)|中式(?:恐怖|怪谈|惊悚)|民间(?:诡|怪谈|禁忌)|灵异|志怪|诡事',
  '冥婚|阴婚|纸扎|扎纸|赶尸|捞尸|出马仙|傩戏|傩面|阴阳先生|义庄|凶宅',
)

export const APOCALYPSE_DESIGN_RULE = anyOf(
  '末世|末日|废土|丧尸|尸潮|核冬天|核战后|灾变后|大灾变|文明(?:崩溃|崩塌|毁灭)|天灾(?:求生|囤货)|公路求生|apocalyp|wasteland',
)

/** Stories of rebirth and hoarding begin in a world that is still whole. */
export const BEFORE_APOCALYPSE_RULE = anyOf('(?:末世|末日|灾变|丧尸)(?:爆发|降临|来临|发生)?[之以]?前(?![线哨沿])')

export const ROAD_SURVIVAL_PLACE_RULE = anyOf(
  '公路|高速(?:路|入口|出口|匝道)|国道|省道|高架桥|服务区|收费站|加油站|房车|车队营地',
)

export const GENTRY_PLACE_RULE = anyOf(
  '侯府|王府(?!井)|公府|伯府|相府|将军府|尚书府|太傅府|公主府|郡主府|府邸|官宅|世家|宅斗|内宅|后宅|闺房|闺阁|绣楼|垂花门',
)

export const WUXIA_PLACE_RULE = anyOf('武侠|江湖|武林|客栈|镖局|山寨|聚义厅|武馆|擂台|剑庄|山庄|总舵|分舵|丐帮')

const ANCIENT_GENRE_WORDS = /仙侠|修仙|玄幻|武侠|江湖|武林|宫斗|宅斗|侯府|世家|志怪|灵异|民俗悬疑/g
const MODERN_GENRE_WORDS = /赛博|cyberpunk|高武|异能|灵气复苏/gi
const PRESENT_DAY_RULE = anyOf(PRESENT_DAY)
const HIGH_TECHNOLOGY_RULE = anyOf('高科技|黑科技|科技感|全息')
const SUPERPOWER_GENRE_RULE = anyOf('高武|异能|灵气复苏')
const SUPERPOWER_FACILITY_RULE = anyOf('训练[室馆场]|测试|检测|重力室|武道馆|研究所|实验室|管理局|指挥|基地')

/** Whether the text fixes its own period, so that the project's decade must not be laid over it. */
export function hasSpecificPeriod(text: string): boolean {
  return [RETRO_PERIOD_RULE, REPUBLIC_PERIOD_RULE, FUTURE_DESIGN_RULE, PRESENT_DAY_RULE].some((rule) => rule.test(text))
}

export function hasModernEra(text: string): boolean {
  return MODERN_ERA_RULE.test(text) || CYBERPUNK_RULE.test(text) || hasSpecificPeriod(text)
}

/** Nothing for a text that states no era, or both. */
export function statedEra(text: string): 'ancient' | 'modern' | undefined {
  const ancient = ANCIENT_ERA_RULE.test(text)
  if (ancient === hasModernEra(text)) return undefined
  return ancient ? 'ancient' : 'modern'
}

/** In a story of superpowers the institutions are ahead of their time; its homes and streets are not. */
export function prefersFutureDesign(text: string): boolean {
  if (FUTURE_DESIGN_RULE.test(text)) return true
  if (statedEra(text) === 'ancient') return false
  return HIGH_TECHNOLOGY_RULE.test(text) || (SUPERPOWER_GENRE_RULE.test(text) && SUPERPOWER_FACILITY_RULE.test(text))
}

/** What of a text may colour an ancient scene. */
export function ancientGenreFacts(text: string): string {
  return [...new Set(text.replaceAll('修真', '修仙').match(ANCIENT_GENRE_WORDS))].join(' ')
}

/** What of a text may colour a modern scene. */
export function modernGenreFacts(text: string, allowPeriods = true): string {
  const apocalypse = ROAD_SURVIVAL_PLACE_RULE.test(text) ? '末日公路求生' : '末世'
  return [
    FUTURE_DESIGN_RULE.test(text) && '近未来',
    allowPeriods && RETRO_PERIOD_RULE.test(text) && '年代生活',
    allowPeriods && REPUBLIC_PERIOD_RULE.test(text) && '民国',
    FOLK_DESIGN_RULE.test(text) && '民俗悬疑',
    APOCALYPSE_DESIGN_RULE.test(text) && apocalypse,
    ...(text.match(MODERN_GENRE_WORDS) ?? []),
  ]
    .filter(Boolean)
    .join(' ')
}

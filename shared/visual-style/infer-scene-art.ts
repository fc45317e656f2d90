import { affirmativeDesignFacts } from './affirmative-facts'
import { facilityUseOf } from './facility-use'
import { SCENE_ART_MATCH_RULES } from './scene-art-match-rules'
import { defaultSceneArtRichness } from './scene-art-presets'
import { BEFORE_APOCALYPSE_RULE, type StoryTime, statedTimesIn, storyTime, timesIn } from './story-time'
import type { SceneArtDirection, SceneArtPresetId } from './types'

/** The affirmative facts about a scene, from the nearest to the widest. */
export interface SceneFactLayers {
  identity: string
  local: string
  family: string
  project: string
}

interface SceneArtRecommendation extends SceneArtDirection {
  presetId: SceneArtPresetId
}

const APOCALYPSE = /末世|末日|废土|丧尸|尸潮|核冬天|天灾(?:求生|囤货)|apocalyp|wasteland/i
const ROAD = /公路|高速|国道|省道|高架桥|服务区|收费站|加油站|房车|车队营地/

/** The texts of most presets speak of China. */
const ELSEWHERE =
  /(?<!东方|都市|[古国]风|中式)奇幻|西幻|西方|欧[洲美]|中世纪|骑士|魔法|精灵(?!古怪)|矮人|冒险者公会|[公伯子男]爵|教[廷皇]|圣[光殿]|吸血鬼|狼人|巨龙|王国|日本|东京|韩国|首尔|美国|纽约|英国|伦敦|巴黎|海外/
/** A 租界 has its 英国领事. */
const [IN_CHINA] = SCENE_ART_MATCH_RULES.find(([, presetId]) => presetId === 'republic')!
const ANYWHERE: readonly SceneArtPresetId[] = [
  'everyday',
  'industrial',
  'future',
  'cyberpunk',
  'apocalypse',
  'apocalypse-road',
]

/** Where a preset is missing, every time has such places. */
const TIMES: Partial<Record<SceneArtPresetId, readonly StoryTime[]>> = {
  urban: ['modern'],
  luxury: ['modern'],
  industrial: ['modern', 'retro', 'republic', 'future'],
  retro: ['retro'],
  republic: ['republic'],
  ancient: ['premodern'],
  gentry: ['premodern'],
  royal: ['premodern'],
  wuxia: ['premodern'],
  future: ['future', 'modern'],
}

/** 教室 and 医院 are known from towns, and 客栈 from every old story. */
const RURAL = /[村乡镇寨]|山区|牧区|渔/
const MARTIAL = /武侠|江湖|武林|门派/

interface Setting {
  times: readonly StoryTime[]
  isElsewhere: boolean
  isRural: boolean
  isMartial: boolean
  /** Where the whole world looks so. */
  world?: SceneArtPresetId
}

/** A project's genre, a family's name, a place's description. What is told of them speaks of other places, too. */
export const firstLine = (text: string) => text.split('\n', 1)[0] ?? ''

/** The palace of a star empire has no old roof. A genre alone may have been chosen by nobody. */
function isFarFuture(project: string): boolean {
  const [time, other] = timesIn(project.slice(firstLine(project).length))
  return time === 'future' && !other
}

function worldOf(place: string, genre: string, times: readonly StoryTime[]): SceneArtPresetId | undefined {
  if (/赛博|cyberpunk/i.test(genre)) return 'cyberpunk'
  if (APOCALYPSE.test(genre) && !BEFORE_APOCALYPSE_RULE.test(place))
    return ROAD.test(place) ? 'apocalypse-road' : 'apocalypse'
  const [time, other] = times
  if (other) return undefined
  if (time === 'retro') return 'retro'
  // The villages below live as everywhere.
  if (time === 'premodern' && /仙侠|修仙|修真/.test(genre) && !RURAL.test(place)) return 'celestial'
  return /民俗|中式(?:恐怖|怪谈|惊悚)/.test(genre) ? 'folk' : undefined
}

function settingOf({ identity, local, family, project }: SceneFactLayers): Setting {
  // The quotations of a place may speak of any time. Only a year or the like counts there, unless nothing else tells.
  const tellings = [timesIn(identity), statedTimesIn(local), timesIn(family), timesIn(project), timesIn(local)]
  const times = tellings.find((found) => found.length > 0) ?? []
  // Quotations and worldviews tell of other countries, too: 西方佛国, 海外市场.
  const named = `${identity} ${firstLine(local)} ${family} ${firstLine(project)}`
  return {
    times,
    isElsewhere: (ELSEWHERE.test(named) && !IN_CHINA.test(named)) || isFarFuture(project),
    isRural: RURAL.test(identity),
    isMartial: MARTIAL.test(`${identity} ${local} ${family} ${project}`),
    world: worldOf(identity, firstLine(project), times),
  }
}

function fits(id: SceneArtPresetId, { times, isElsewhere, isRural, isMartial, world }: Setting): boolean {
  if ((id === 'urban' && isRural) || (id === 'wuxia' && !isMartial)) return false
  // Hospitals and offices outlast their time: beside another one that has them, they don't tell which it is.
  if (id === 'urban' && times.some((time) => time !== 'modern' && time !== 'premodern')) return false
  if (isElsewhere && !ANYWHERE.includes(id)) return false
  if (id === 'apocalypse-road') return world === id
  return TIMES[id]?.some((time) => times.includes(time)) ?? true
}

/** What a description begins with says what the place is. What follows tells of the view, and quotations of anything. */
export const namedPlace = (facts: SceneFactLayers): SceneArtPresetId | undefined =>
  [facts.identity, facts.local.split(/[，。；\n]/, 1)[0] ?? '', firstLine(facts.family)]
    .map((text) => SCENE_ART_MATCH_RULES.find(([pattern]) => pattern.test(text))?.[1])
    .find((id) => id !== undefined)

/** 皇宫脚下的茶摊 is no palace. A room has the look of its house, and what else stands behind 的 may be another place. */
function isBesideIt({ identity, local }: SceneFactLayers): boolean {
  const [clause = ''] = local.split(/[，。；\n]/, 1)
  const last = clause.slice(clause.lastIndexOf('的') + 1)
  const isKnown = (text: string) => SCENE_ART_MATCH_RULES.some(([pattern]) => pattern.test(text))
  return last !== clause && !isKnown(identity) && !isKnown(last) && isKnown(clause) && !facilityUseOf(last)
}

/** The design of a place that the rules know, whose time and part of the world fit; else that of a world with one look. */
export function inferSceneArt(facts: SceneFactLayers): SceneArtRecommendation | undefined {
  const setting = settingOf(facts)
  const { world, times } = setting
  const known = isBesideIt(facts) ? undefined : namedPlace(facts)
  // 公馆 and 洋房 are of that time, too. A family of today may have had its first mill then.
  const isOfThen = times.includes('republic') && !times.includes('modern')
  const ofPlace = known === 'luxury' && isOfThen ? 'republic' : known
  const outlivesPlaces = world === 'cyberpunk' || world === 'apocalypse'
  const isToday = ofPlace === 'urban' || ofPlace === 'luxury'
  const own = ofPlace && fits(ofPlace, setting) && !(outlivesPlaces && isToday) ? ofPlace : undefined
  const presetId = own ?? (world && fits(world, setting) ? world : undefined)
  return presetId && { presetId, richness: defaultSceneArtRichness(presetId), customPrompt: '' }
}

const MOSTLY: Record<StoryTime, SceneArtPresetId> = {
  premodern: 'ancient',
  republic: 'republic',
  retro: 'retro',
  modern: 'urban',
  future: 'future',
}

/** What the author is offered first when he chooses a design himself. */
export function recommendSceneArtDirection(place = '', project = ''): SceneArtRecommendation {
  const [identity, widest] = [affirmativeDesignFacts(place), affirmativeDesignFacts(project)]
  const inferred = inferSceneArt({ identity, local: '', family: '', project: widest })
  const time = ELSEWHERE.test(firstLine(widest)) ? undefined : storyTime(identity, widest)
  const presetId = time ? MOSTLY[time] : 'everyday'
  return inferred ?? { presetId, richness: defaultSceneArtRichness(presetId), customPrompt: '' }
}

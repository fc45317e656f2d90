import {
  ANCIENT_ERA_RULE,
  ancientGenreFacts,
  CYBERPUNK_RULE,
  FOLK_DESIGN_RULE,
  GENTRY_PLACE_RULE,
  hasModernEra,
  hasSpecificPeriod,
  modernGenreFacts,
  prefersFutureDesign,
  REPUBLIC_PERIOD_RULE,
  RETRO_PERIOD_RULE,
  statedEra,
  WUXIA_PLACE_RULE,
} from './era-detectors'
import {
  allowsSurvivalRoad,
  recommendSceneArtDirection,
  type SceneArtRecommendation,
  type SceneSetting,
} from './recommend-scene-art'
import { SCENE_ART_MATCH_RULES } from './scene-art-match-rules'
import type { SceneArtPresetId } from './types'

/** The affirmative facts about a scene, from the nearest to the widest. */
export interface SceneFactLayers {
  identity: string
  local: string
  family: string
  project: string
}

const GENRE_WORDS = /现代|当代|都市|科技|赛博|cyberpunk|末世|末日|废土|仙侠|修仙|玄幻/i
const PALACE_WORDS = /皇宫|王宫|朝殿|朝堂/
const WEALTH_WORDS = /豪宅|豪门|别墅|庄园|公馆|总统套房|富裕|奢华/
const MODERN_PRESETS: readonly SceneArtPresetId[] = [
  'urban',
  'future',
  'retro',
  'republic',
  'industrial',
  'cyberpunk',
  'luxury',
  'apocalypse',
  'apocalypse-road',
]

/** The design that the facts suggest: by the place, else by the genre; nothing when neither says anything. */
export function inferSceneArt(facts: SceneFactLayers): SceneArtRecommendation | undefined {
  const localText = `${facts.identity} ${facts.local}`.trim()
  const setting = settingOf(localText, facts)
  const place = [facts.identity, facts.local, facts.family].find((text) => isKnownPlace(text, setting))
  if (place === undefined && !showsGenre(setting.background)) return undefined

  const inference = recommendSceneArtDirection(place, setting.background)
  if (setting.ancient && MODERN_PRESETS.includes(inference.presetId)) {
    return { presetId: PALACE_WORDS.test(localText) ? 'royal' : 'everyday', richness: 'restrained', customPrompt: '' }
  }
  if (inference.presetId === 'urban' && CYBERPUNK_RULE.test(setting.background))
    return recommendSceneArtDirection('赛博')
  // A story about the rich does not make each of its rooms a mansion.
  if (inference.presetId === 'luxury' && !WEALTH_WORDS.test(`${localText} ${facts.family}`)) {
    return { presetId: 'urban', richness: 'refined', customPrompt: '' }
  }
  return inference
}

/** The nearest layer that states an era decides it, so both worlds of a time-travel story keep their own look. */
function settingOf(localText: string, { local, family, project }: SceneFactLayers): SceneSetting {
  const eraFacts = [localText, family].find((text) => ANCIENT_ERA_RULE.test(text) || hasModernEra(text)) ?? project
  const wider = `${family} ${project}`
  switch (statedEra(eraFacts)) {
    case 'ancient':
      return { background: `${localText} 古代 ${ancientGenreFacts(wider)}`, ancient: true }
    case 'modern':
      return {
        background: `${localText} ${eraFacts} ${modernGenreFacts(wider, !hasSpecificPeriod(eraFacts))}`,
        ancient: false,
      }
    default:
      return { background: `${local} ${wider}`, ancient: false }
  }
}

function isKnownPlace(text: string, setting: SceneSetting): boolean {
  return SCENE_ART_MATCH_RULES.some(
    ([pattern, id]) => pattern.test(text) && (id !== 'apocalypse-road' || allowsSurvivalRoad(setting)),
  )
}

function showsGenre(background: string): boolean {
  const shows = (rule: RegExp) => rule.test(background)
  return (
    [GENRE_WORDS, RETRO_PERIOD_RULE, REPUBLIC_PERIOD_RULE, FOLK_DESIGN_RULE].some(shows) ||
    prefersFutureDesign(background) ||
    (shows(ANCIENT_ERA_RULE) && [GENTRY_PLACE_RULE, WUXIA_PLACE_RULE].some(shows))
  )
}

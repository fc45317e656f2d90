/*
 * Recommends a scene design by testing keyword rules against the scene's text and the project's
 * text. Both are first reduced to affirmative facts, then settingOf merges them into one
 * background. A place named in the scene decides first, and the genre of the background is the
 * fallback. correctForPeriod adjusts either result to the time of the story. The rules run in
 * order and the first match wins, so moving a test changes the outcome.
 */
import { affirmativeDesignFacts } from './affirmative-facts'
import {
  APOCALYPSE_DESIGN_RULE,
  ancientGenreFacts,
  BEFORE_APOCALYPSE_RULE,
  CYBERPUNK_RULE,
  FOLK_DESIGN_RULE,
  GENTRY_PLACE_RULE,
  hasSpecificPeriod,
  MODERN_ERA_RULE,
  modernGenreFacts,
  prefersFutureDesign,
  REPUBLIC_PERIOD_RULE,
  RETRO_PERIOD_RULE,
  ROAD_SURVIVAL_PLACE_RULE,
  statedEra,
  WUXIA_PLACE_RULE,
} from './era-detectors'
import { SCENE_ART_MATCH_RULES } from './scene-art-match-rules'
import { defaultSceneArtRichness } from './scene-art-presets'
import type { SceneArtDirection, SceneArtPresetId } from './types'

export interface SceneArtRecommendation extends SceneArtDirection {
  presetId: SceneArtPresetId
}

/** What surrounds a place: the facts that may colour it, and whether the place itself is ancient. */
export interface SceneSetting {
  /**
   * The scene's own facts come first, followed by what settingOf lets through from the project.
   */
  background: string
  /**
   * Judged from the scene's text alone, so an ancient project does not set it.
   */
  ancient: boolean
}

export function recommendSceneArtDirection(sceneContext = '', projectContext = ''): SceneArtRecommendation {
  const local = affirmativeDesignFacts(sceneContext)
  const setting = settingOf(local, affirmativeDesignFacts(projectContext))
  // Only the scene's words can name a place, but the background can veto it. A rule that matches
  // and does not fit is passed over, and the search goes on to the next.
  const placeRule = SCENE_ART_MATCH_RULES.find(([pattern, id]) => pattern.test(local) && fitsSetting(id, setting))
  const presetId = correctForPeriod(placeRule?.[1] ?? presetOfGenre(setting.background), local, setting)
  // Richness is looked up last because the correction may have changed the preset.
  return { presetId, richness: defaultSceneArtRichness(presetId), customPrompt: '' }
}

/** A road is a survival road only after the end of the world. */
export function allowsSurvivalRoad({ background, ancient }: SceneSetting): boolean {
  return !ancient && APOCALYPSE_DESIGN_RULE.test(background)
}

/** A scene that states its era takes from the project only the genre words that fit that era. */
function settingOf(local: string, project: string): SceneSetting {
  // When the scene states neither era, the project's facts are taken whole.
  const era = statedEra(local)
  let fromProject = project
  // 古代 is written in so that the background names the era even if no genre word of the project is
  // left.
  if (era === 'ancient') fromProject = `古代 ${ancientGenreFacts(project)}`
  // The flag is true when the scene names no specific period.
  if (era === 'modern') fromProject = modernGenreFacts(project, !hasSpecificPeriod(local))
  return { background: `${local} ${fromProject}`, ancient: era === 'ancient' }
}

function isHistorical(placeRule: RegExp, background: string): boolean {
  // Reads the era from the whole background, so an ancient project can make a place historical
  // even where the scene says nothing of its time.
  return statedEra(background) === 'ancient' && placeRule.test(background)
}

function fitsSetting(id: SceneArtPresetId, setting: SceneSetting): boolean {
  if (id === 'apocalypse-road') return allowsSurvivalRoad(setting)
  if (id === 'gentry') return isHistorical(GENTRY_PLACE_RULE, setting.background)
  if (id === 'wuxia') return isHistorical(WUXIA_PLACE_RULE, setting.background)
  return true
}

function presetOfPeriod(background: string): SceneArtPresetId | undefined {
  // Republic is tested first and wins where both periods match.
  if (REPUBLIC_PERIOD_RULE.test(background)) return 'republic'
  return RETRO_PERIOD_RULE.test(background) ? 'retro' : undefined
}

function presetOfGenre(background: string): SceneArtPresetId {
  if (CYBERPUNK_RULE.test(background)) return 'cyberpunk'
  if (APOCALYPSE_DESIGN_RULE.test(background))
    return ROAD_SURVIVAL_PLACE_RULE.test(background) ? 'apocalypse-road' : 'apocalypse'
  // Wealth is tested before history and fantasy: with no earlier match, 豪门 beside 仙侠 gives
  // 'luxury'. correctForPeriod can still turn that into 'republic' or 'retro'.
  if (/豪门|豪宅/.test(background)) return 'luxury'
  if (isHistorical(GENTRY_PLACE_RULE, background)) return 'gentry'
  if (isHistorical(WUXIA_PLACE_RULE, background)) return 'wuxia'
  if (FOLK_DESIGN_RULE.test(background)) return 'folk'
  const period = presetOfPeriod(background)
  if (period) return period
  if (prefersFutureDesign(background)) return 'future'
  if (/仙侠|修仙|玄幻/.test(background)) return 'celestial'
  // 'everyday' is the last resort for a background that matches nothing.
  return MODERN_ERA_RULE.test(background) ? 'urban' : 'everyday'
}

/** An office or a villa looks like its time, and no hospital stays spotless after the end of the world. */
function correctForPeriod(
  id: SceneArtPresetId,
  place: string,
  { background, ancient }: SceneSetting,
): SceneArtPresetId {
  // Only a period replaces 'luxury'. Cyberpunk, future and apocalypse leave it alone.
  if (id === 'luxury') return presetOfPeriod(background) ?? id
  // From here on only 'urban' outside an ancient scene can change.
  if (id !== 'urban' || ancient) return id
  const period = presetOfPeriod(background)
  if (period) return period
  if (CYBERPUNK_RULE.test(background)) return 'cyberpunk'
  if (prefersFutureDesign(background)) return 'future'
  // The exemption looks at the scene's own words, not the background: a project that mentions the
  // time before the disaster does not spare each of its scenes.
  return APOCALYPSE_DESIGN_RULE.test(background) && !BEFORE_APOCALYPSE_RULE.test(place) ? 'apocalypse' : id
}

import { asRecord, isOneOf, recordList, trimmedText } from '@shared/values'
import {
  currentStoryboardModuleId,
  EMOTION_IMPACT_ROUTE,
  orderStoryboardRoutes,
  STORYBOARD_MODULE_IDS,
} from './catalog'
import { cleanPlanText } from './plan-text'
import { isVideoNumber, MAX_VIDEO_NUMBER } from './segments'
import type { StoryboardOptions, StoryboardRouteId, StoryboardSegmentPlan, StoryboardSegmentRepairScope } from './types'

function withEmotionRoute(modules: readonly StoryboardRouteId[], options?: StoryboardOptions): StoryboardRouteId[] {
  return options?.emotionImpactLevel === 'extreme' ? [...modules, EMOTION_IMPACT_ROUTE] : [...modules]
}

export function authorizedStoryboardRoutes(options: StoryboardOptions): StoryboardRouteId[] {
  return withEmotionRoute(options.creative?.modules ?? [], options)
}

/** The allowed modules among a plan's ids, old ids migrated, in canonical order. */
export function sanitizePlanSegmentModules(
  ids: readonly unknown[],
  allowed: readonly StoryboardRouteId[],
): StoryboardRouteId[] {
  const current = ids.map((id) => currentStoryboardModuleId(trimmedText(id)))
  return orderStoryboardRoutes(current).filter((id) => allowed.includes(id))
}

/** The valid plans of a document, held to what its options allow; nothing when none is left. */
export function normalizeStoryboardSegmentPlans(
  value: unknown,
  options?: StoryboardOptions,
): StoryboardSegmentPlan[] | undefined {
  if (!Array.isArray(value)) return undefined
  const allowed = withEmotionRoute(options?.creative?.modules ?? STORYBOARD_MODULE_IDS, options)
  const plans = new Map<number, StoryboardSegmentPlan>()
  for (const entry of recordList(value.slice(0, MAX_VIDEO_NUMBER))) {
    const { video, modules, useWuxi } = entry
    if (!isVideoNumber(video) || plans.has(video) || !Array.isArray(modules) || typeof useWuxi !== 'boolean') continue
    const title = cleanPlanText(entry.title, 160)
    plans.set(video, {
      video,
      ...(title && { title }),
      modules: sanitizePlanSegmentModules(modules, allowed),
      useWuxi: useWuxi && (options?.wuxiEnabled ?? true),
    })
  }
  return plans.size ? [...plans.values()] : undefined
}

/** A scope may narrow what the options authorize; anything else falls back to all of it. */
export function normalizeStoryboardSegmentRepairScope(
  value: unknown,
  options: StoryboardOptions,
): StoryboardSegmentRepairScope {
  const authorized = authorizedStoryboardRoutes(options)
  const { modules, useWuxi } = asRecord(value)
  const isAuthorized =
    Array.isArray(modules) &&
    modules.every((id) => isOneOf(id, authorized)) &&
    typeof useWuxi === 'boolean' &&
    (!useWuxi || options.wuxiEnabled)
  return isAuthorized
    ? { modules: orderStoryboardRoutes(modules), useWuxi }
    : { modules: authorized, useWuxi: options.wuxiEnabled }
}

import { isOffered } from '@renderer/platform/api'
import type { AppView } from './places'

/** The member without which a page has nothing to show. */
const NEEDS: Partial<Record<AppView, Parameters<typeof isOffered>[0]>> = {
  'deconstruction-adaptation': 'longTextDecomposition',
  'fanqie-trends': 'fetchFanqieTrends',
  'video-analysis': 'listVideoAnalysisJobs',
}

export function isPageOffered(view: AppView): boolean {
  const need = NEEDS[view]
  return !need || isOffered(need)
}

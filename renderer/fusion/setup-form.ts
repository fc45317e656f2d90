import type { FusionWorkspaceState } from '@shared/fusion/types'
import { DRAMA_PLATFORMS } from '@shared/short-drama/drama-mode'
import { clamp } from '@shared/values'

type ProjectKind = FusionWorkspaceState['projectKind']
type DramaMode = FusionWorkspaceState['dramaMode']

interface FusionSetupForm {
  projectTitle: string
  projectKind: ProjectKind
  dramaMode: DramaMode
  /** Null while the field is cleared. */
  targetEpisodeCount: number | null
  targetPlatform: string
}

const NOVEL_PLATFORMS = ['番茄小说', '起点中文网', '晋江文学城', '七猫小说', '知乎盐选'] as const

export const EPISODE_COUNT = { min: 10, max: 200, step: 10 }
const USUAL_COUNTS: Record<ProjectKind, number> = { novel: 100, 'short-drama': 60 }

type Market = Pick<FusionSetupForm, 'projectKind' | 'dramaMode'>

export const platformsOf = ({ projectKind, dramaMode }: Market): readonly string[] =>
  projectKind === 'novel' ? NOVEL_PLATFORMS : DRAMA_PLATFORMS[dramaMode]

const firstPlatformOf = (market: Market) => platformsOf(market)[0] ?? ''

export const freshSetupForm = (): FusionSetupForm => ({
  projectTitle: '',
  projectKind: 'short-drama',
  dramaMode: 'domestic',
  targetEpisodeCount: USUAL_COUNTS['short-drama'],
  targetPlatform: DRAMA_PLATFORMS.domestic[0],
})

export function selectProjectKind(form: FusionSetupForm, projectKind: ProjectKind): FusionSetupForm {
  const chosen = { ...form, projectKind }
  return { ...chosen, targetEpisodeCount: USUAL_COUNTS[projectKind], targetPlatform: firstPlatformOf(chosen) }
}

export function selectMode(form: FusionSetupForm, dramaMode: DramaMode): FusionSetupForm {
  const chosen = { ...form, dramaMode }
  return { ...chosen, targetPlatform: firstPlatformOf(chosen) }
}

export function projectRequestOf(form: FusionSetupForm) {
  const { projectTitle, projectKind, targetEpisodeCount } = form
  return {
    ...form,
    projectTitle: projectTitle.trim(),
    targetEpisodeCount: clamp(targetEpisodeCount ?? USUAL_COUNTS[projectKind], EPISODE_COUNT.min, EPISODE_COUNT.max),
  }
}

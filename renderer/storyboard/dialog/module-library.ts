import { STORYBOARD_MODULES, type StoryboardGenreId, type StoryboardModuleId } from '@shared/storyboard/catalog'
import { resolveGenreDefaultRecipe } from '@shared/storyboard/presets/genre-recipes'
import { matchesQuery, normalizeQuery } from '@shared/text/search'

type StoryboardModule = (typeof STORYBOARD_MODULES)[number]
export type ModuleFilter = 'recommended' | 'selected' | 'all'

export const MODULE_FILTERS: { value: ModuleFilter; label: string }[] = [
  { value: 'recommended', label: '推荐' },
  { value: 'selected', label: '已选' },
  { value: 'all', label: '全部' },
]

/** Each group with its first module; it goes on to the first one of the next group. */
const GROUPS: readonly [first: StoryboardModuleId, label: string][] = [
  ['dialogue-closeup', '表演与对白'],
  ['opening-3s-hook', '钩子与爽点'],
  ['action-montage', '动作与奇观'],
  ['dramatic-irony-suspense', '悬念与内心'],
  ['screen-text', '画面文字与界面'],
  ['spatial-blocking-protocol', '调度与剪辑'],
]
const groupStarts = GROUPS.map(([first, label]) => ({
  label,
  start: STORYBOARD_MODULES.findIndex(({ id }) => id === first),
}))

/** What any genre gains from. */
const GENERAL_MODULES: readonly StoryboardModuleId[] = [
  'dialogue-closeup',
  'dialogue-subtext-acting',
  'micro-expression-acting',
  'opening-3s-hook',
  'spatial-blocking-protocol',
  'sound-bridge-counterpoint',
]

export const recommendedModules = (genre: StoryboardGenreId): readonly StoryboardModuleId[] =>
  genre === 'none' ? GENERAL_MODULES : resolveGenreDefaultRecipe(genre).modules

interface ModuleGroup {
  label: string
  modules: StoryboardModule[]
}

/** The groups that hold a module which `isListed`, with the words searched for in its label or hint. */
export function listModules(isListed: (id: StoryboardModuleId) => boolean, search: string): ModuleGroup[] {
  const query = normalizeQuery(search)
  return groupStarts
    .map(({ label, start }, index) => ({
      label,
      modules: STORYBOARD_MODULES.slice(start, groupStarts[index + 1]?.start).filter(
        (module) => isListed(module.id) && matchesQuery(query, module.label, module.hint),
      ),
    }))
    .filter(({ modules }) => modules.length > 0)
}

import type { StoryboardModuleId } from '../catalog'
import { resolveGenreDefaultRecipe } from './genre-recipes'
import type { DirectorPreset } from './types'

function choicesOf(preset: DirectorPreset, modules: readonly StoryboardModuleId[]): string {
  return [
    preset.genre,
    preset.style,
    preset.wildCameraLevel,
    preset.emotionImpactLevel,
    preset.aspectRatio,
    preset.audioPolicy,
    preset.productionMedium ?? 'auto',
    preset.shotPacing ?? resolveGenreDefaultRecipe(preset.genre).shotPacing,
    ...[...modules].sort(),
  ].join('|')
}

/**
 * The preset that the current choices equal: the preferred one, else the first, so pass the built-in ones before the
 * author's. A module that the skill cannot render does not count against a preset.
 */
export function resolveSelectedDirectorPresetId(
  presets: readonly DirectorPreset[],
  current: DirectorPreset,
  preferredId?: string | null,
  supportsModule: (id: StoryboardModuleId) => boolean = () => true,
): string | null {
  const chosen = choicesOf(current, current.modules)
  const matches = presets.filter((preset) => choicesOf(preset, preset.modules.filter(supportsModule)) === chosen)
  return (matches.find(({ id }) => id === preferredId) ?? matches[0])?.id ?? null
}

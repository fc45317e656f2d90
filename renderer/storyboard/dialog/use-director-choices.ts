import { keptStorage } from '@renderer/store/kept-list'
import { STORYBOARD_GENRES, type StoryboardGenreId, type StoryboardModuleId } from '@shared/storyboard/catalog'
import { normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { DIRECTOR_PRESETS } from '@shared/storyboard/presets/built-in'
import {
  readCustomDirectorPresets,
  removeCustomDirectorPreset,
  saveCustomDirectorPreset,
} from '@shared/storyboard/presets/custom'
import { resolveGenreDefaultRecipe } from '@shared/storyboard/presets/genre-recipes'
import { resolveSelectedDirectorPresetId } from '@shared/storyboard/presets/selection'
import type { DirectorPreset } from '@shared/storyboard/presets/types'
import { assertSkillSupportsActingLongTake } from '@shared/storyboard/skill-version'
import type { StoryboardCreativeConfig, StoryboardShotPacing } from '@shared/storyboard/types'
import { errorMessage, uniqueId } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, type Ref, ref, shallowRef } from 'vue'
import { renderableModules, type StoryboardSkill, supportsModule } from './module-support'
import type { StoryboardSetup } from './setup'

export type DirectorChoices = ReturnType<typeof useDirectorChoices>

const sameModuleSet = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((id) => b.includes(id))

const genreLabel = (genre: StoryboardGenreId) => STORYBOARD_GENRES.find(({ id }) => id === genre)?.label ?? genre

/** The choices for an automatic storyboard, and how they follow a genre, a preset or a medium. */
export function useDirectorChoices(
  skill: Readonly<Ref<StoryboardSkill>>,
  initial: { setup: StoryboardSetup; creative: StoryboardCreativeConfig },
) {
  const message = useMessage()
  const setup = ref(initial.setup)
  const creative = shallowRef(initial.creative)
  const recipeStatus = ref('')
  const pacingHint = ref('')
  const customPresets = shallowRef(readCustomDirectorPresets(keptStorage))
  const preferredPresetId = ref('')
  let isPacingChosen = false
  /** What the last genre recipe put in. */
  let recipeModules: readonly StoryboardModuleId[] | undefined

  const change = (changes: Partial<StoryboardSetup>) => (setup.value = { ...setup.value, ...changes })
  /** Takes texts as they are typed. */
  const write = (changes: Partial<StoryboardCreativeConfig>) => (creative.value = { ...creative.value, ...changes })
  const configure = (changes: Partial<StoryboardCreativeConfig>) =>
    (creative.value = normalizeStoryboardCreativeConfig({ ...creative.value, ...changes }))

  function clearRecipe(): void {
    const isUntouched = recipeModules && sameModuleSet(recipeModules, creative.value.modules)
    if (isUntouched) {
      configure({ modules: [] })
      change({ emotionImpactLevel: 'off' })
    }
    recipeModules = undefined
    recipeStatus.value = isUntouched ? '已清除上次自动套用的推荐模块。' : '当前有手动调整的模块，已为你保留。'
    message.info(recipeStatus.value)
  }

  function applyGenreDefaultRecipe(): void {
    const { genre } = creative.value
    if (genre === 'none') return void clearRecipe()
    const recipe = resolveGenreDefaultRecipe(genre)
    const { wildCameraLevel, shotPacing, emotionImpactLevel, audioPolicy = setup.value.audioPolicy } = recipe
    const { modules, skipped } = renderableModules(skill.value, recipe.modules)
    change({ wildCameraLevel, shotPacing, emotionImpactLevel, audioPolicy })
    isPacingChosen = false
    pacingHint.value = ''
    recipeModules = configure({ genre, modules, legacyModuleAliases: undefined }).modules
    const label = genreLabel(genre)
    recipeStatus.value = `已套用「${label}」推荐配方${skipped ? `。已${skipped}` : `：${recipe.summary}`}`
    message.info(`已套用${label}推荐配方。`)
  }

  function handleGenreChange(genre: StoryboardGenreId): void {
    if (genre === creative.value.genre) return
    configure({ genre })
    if (setup.value.autoMatchGenreModules) applyGenreDefaultRecipe()
    else {
      recipeModules = undefined
      recipeStatus.value = '题材已更新，当前模块和导演设置已保留。'
    }
  }

  function handleProductionMediumChange(productionMedium: StoryboardSetup['productionMedium']): void {
    const isComic = productionMedium === 'comic-2d' || productionMedium === 'comic-3d'
    const quickens = isComic && setup.value.shotPacing === 'classic' && !isPacingChosen
    change({ productionMedium, ...(quickens && { shotPacing: 'fast-cut' }) })
    pacingHint.value = quickens ? '漫剧载体已切换为弹性快剪，可在切镜节奏中调整。' : ''
    if (quickens) message.info(pacingHint.value)
  }

  function setStoryboardShotPacing(shotPacing: StoryboardShotPacing): void {
    try {
      if (shotPacing === 'acting-long-take' && skill.value) assertSkillSupportsActingLongTake(skill.value.version)
    } catch (error) {
      return void message.warning(errorMessage(error))
    }
    change({ shotPacing })
    isPacingChosen = true
    pacingHint.value = ''
  }

  function setAutoMatchGenreModules(autoMatchGenreModules: boolean): void {
    change({ autoMatchGenreModules })
    if (!autoMatchGenreModules) recipeModules = undefined
  }

  function currentDirectorPreset(): DirectorPreset {
    const { style, wildCameraLevel, emotionImpactLevel, productionMedium, aspectRatio, audioPolicy, shotPacing } =
      setup.value
    const { genre, modules, legacyModuleAliases } = creative.value
    return {
      ...{ id: 'custom-current', label: '当前配方', genre, style, wildCameraLevel, emotionImpactLevel },
      ...{ productionMedium, aspectRatio, audioPolicy, shotPacing, modules },
      ...(legacyModuleAliases && { legacyModuleAliases }),
    }
  }

  function applyDirectorPreset(preset: DirectorPreset): void {
    const { style, wildCameraLevel, emotionImpactLevel, aspectRatio, audioPolicy, legacyModuleAliases } = preset
    const recipe = resolveGenreDefaultRecipe(preset.genre)
    const { modules, skipped } = renderableModules(skill.value, preset.modules, legacyModuleAliases)
    const { productionMedium = 'auto', shotPacing = recipe.shotPacing } = preset
    configure({ genre: recipe.genre, modules, legacyModuleAliases })
    change({ style, wildCameraLevel, emotionImpactLevel, aspectRatio, audioPolicy, productionMedium, shotPacing })
    isPacingChosen = false
    recipeModules = undefined
    pacingHint.value = ''
    recipeStatus.value = skipped && `已套用「${preset.label}」预设。已${skipped}`
    preferredPresetId.value = preset.id
  }

  /** Answers whether it is saved. */
  function saveDirectorPreset(name: string): boolean {
    const label = name.trim()
    if (!label) {
      message.warning('请填写预设名称。')
      return false
    }
    const id = uniqueId('custom')
    try {
      customPresets.value = saveCustomDirectorPreset({ ...currentDirectorPreset(), id, label }, keptStorage)
    } catch (error) {
      message.error(errorMessage(error, '预设保存失败'))
      return false
    }
    preferredPresetId.value = id
    message.success('导演预设已保存在本机。')
    return true
  }

  function removeDirectorPreset(id: string): void {
    try {
      customPresets.value = removeCustomDirectorPreset(id, keptStorage)
    } catch (error) {
      message.error(errorMessage(error, '预设删除失败'))
    }
  }

  function toggleModule(id: StoryboardModuleId): void {
    const { modules } = creative.value
    configure({ modules: modules.includes(id) ? modules.filter((each) => each !== id) : [...modules, id] })
  }

  const selectedPresetId = computed(() =>
    resolveSelectedDirectorPresetId(
      [...DIRECTOR_PRESETS, ...customPresets.value],
      currentDirectorPreset(),
      preferredPresetId.value,
      (id) => supportsModule(skill.value, id),
    ),
  )

  return {
    ...{ setup, creative, recipeStatus, pacingHint, customPresets, selectedPresetId, change, write, configure },
    ...{ applyGenreDefaultRecipe, handleGenreChange, handleProductionMediumChange, setStoryboardShotPacing },
    ...{ setAutoMatchGenreModules, toggleModule, applyDirectorPreset, saveDirectorPreset, removeDirectorPreset },
  }
}

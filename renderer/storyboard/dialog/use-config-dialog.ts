import { useAppStore } from '@renderer/store'
import { findActiveScriptSplitRun } from '@renderer/store/split-runs'
import { renamedIn } from '@shared/episodes/name-index'
import { freezeStoryboardCreativeConfig, normalizeStoryboardCreativeConfig } from '@shared/storyboard/creative-config'
import { MAX_STORYBOARD_USER_PROMPT_LENGTH } from '@shared/storyboard/parallel-documents'
import { findRenewal } from '@shared/storyboard/script-changes'
import { assertSkillSupports45Seconds } from '@shared/storyboard/skill-version'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import { resolveSplitTarget } from '@shared/storyboard/split-target'
import type { StoryboardOptions } from '@shared/storyboard/types'
import { isIncompleteScriptSplitDocument } from '@shared/storyboard/unfinished'
import { errorMessage, trimmedText } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref } from 'vue'
import { compareWithOrder, findDirectorScripts, IS_DIRECTOR_SCRIPT, OF_EQUAL_ORDER } from '../made'
import { checkEngine, type SplitConfigConfirmPayload } from './confirm'
import { renderableModules } from './module-support'
import type { ConfigOpening } from './opening'
import {
  readCreativeDraft,
  readScriptSplitPreferences,
  rememberCreativeDraft,
  rememberScriptSplitPreferences,
  type ScriptSplitPreferences,
} from './preferences'
import { initialCreativeConfiguration, initialSetup, type StoryboardSwitch } from './setup'
import type { ConfigMode } from './skills'
import { useDirectorChoices } from './use-director-choices'
import { useEngine } from './use-engine'
import { useEpisodeRange } from './use-episode-range'
import { useProjectCreative } from './use-project-creative'
import { useWish } from './use-wish'

export type ConfigDialog = ReturnType<typeof useConfigDialog>

function openingMode({ variant, document }: ConfigOpening): ConfigMode {
  if (variant === 'director') return 'director'
  return !document || isAutomaticStoryboardSkillId(document.skillId) ? 'automatic-storyboard' : 'skill-split'
}

/** The state of one opening of the dialog. For an existing document no option is remembered. */
export function useConfigDialog(opening: ConfigOpening, emit: (payload: SplitConfigConfirmPayload) => void) {
  const { document } = opening
  const store = useAppStore()
  const message = useMessage()
  const project = store.currentProject
  const projectId = project?.id ?? ''
  const preferences = document ? {} : readScriptSplitPreferences(projectId)

  const mode = ref(openingMode(opening))
  const isAutomatic = computed(() => mode.value === 'automatic-storyboard')
  const engine = useEngine(mode, { skillId: document?.skillId, modelKey: document?.modelKey ?? preferences.modelKey })
  const range = useEpisodeRange(mode, (chapterId) => reasons.value.get(chapterId) ?? '')
  const choices = useDirectorChoices(engine.skill, {
    setup: initialSetup(preferences, document),
    creative: initialCreativeConfiguration(project, readCreativeDraft(projectId), document),
  })

  /** The document of an episode that the run makes anew. */
  function findReplaced(chapterId: string) {
    const { skill, selectedModelKey } = engine
    if (!skill.value || mode.value === 'director') return undefined
    return resolveSplitTarget(store.chapterParallelDocuments, {
      chapterId,
      skill: skill.value,
      modelKey: selectedModelKey.value ?? '',
      duration: isAutomatic.value ? choices.setup.value.duration : undefined,
    }).replaced
  }
  const place = [projectId, store.selectedChapterId, document?.id ?? opening.variant].join('/')
  const userPrompt = useWish(place, range.targetMode, () =>
    document && range.targetMode.value === 'current'
      ? [document]
      : range.requested.value.map(({ id }) => findReplaced(id)),
  )
  const isConfirming = ref(false)
  const { isSavingCreative, saveCreative } = useProjectCreative(projectId, !!document, choices.creative)

  /** Another duration or model of an automatic storyboard may run beside it. */
  const isSkillRunning = computed(() => {
    const { selectedProjectId, selectedChapterId } = store
    const skillId = engine.selectedSkillId.value
    const modelKey = engine.selectedModelKey.value?.trim()
    return !!findActiveScriptSplitRun(
      (each) =>
        each.projectId === selectedProjectId &&
        each.chapterId === selectedChapterId &&
        each.skillId === skillId &&
        (!isAutomaticStoryboardSkillId(skillId) ||
          (each.storyboardDuration === choices.setup.value.duration &&
            (!each.modelKey || each.modelKey.trim() === modelKey))),
    )
  })

  function remember(changes: ScriptSplitPreferences): void {
    if (!document) rememberScriptSplitPreferences(projectId, changes)
  }

  /** A switch is remembered at once, all else when the dialog closes. */
  function setSwitch(field: StoryboardSwitch, value: boolean): void {
    if (field === 'autoMatchGenreModules') choices.setAutoMatchGenreModules(value)
    else choices.change({ [field]: value })
    remember({ [field]: value })
  }

  function rememberStoryboardConfiguration(): void {
    if (document || mode.value === 'director' || !projectId || store.selectedProjectId !== projectId) return
    const [{ wildCameraLevel }, model] = [choices.setup.value, engine.model.value]
    // Who has chosen none follows the settings.
    const modelKey = model && { modelKey: model === engine.usualModel.value ? '' : model.value }
    remember({ ...choices.setup.value, wildCameraEnabled: wildCameraLevel !== 'off', ...modelKey })
    rememberCreativeDraft(projectId, normalizeStoryboardCreativeConfig(choices.creative.value))
  }

  async function saveStoryboardCreativeConfiguration(): Promise<void> {
    try {
      await saveCreative()
      message.success('已保存本项目的分镜设置。')
    } catch (error) {
      message.error(errorMessage(error))
    }
  }

  function optionsOf({ version }: { version: string }, creative = choices.creative.value) {
    const { autoSoftCheckEnabled, autoMatchGenreModules, ...chosen } = choices.setup.value
    const { modules, skipped } = renderableModules({ version }, creative.modules, creative.legacyModuleAliases)
    const storyboardOptions: StoryboardOptions = {
      ...chosen,
      sourceMode: 'novel',
      dialogueMode: 'verbatim',
      wildCameraEnabled: chosen.wildCameraLevel !== 'off',
      creative: freezeStoryboardCreativeConfig({ ...creative, modules }),
    }
    return { storyboardOptions, skipped }
  }
  const wish = () => trimmedText(userPrompt.value, MAX_STORYBOARD_USER_PROMPT_LENGTH)

  /** Of a batch, what is of the text as it is. */
  const standing = computed(() =>
    [...range.texts.value].flatMap(([id, text]) => {
      const made = findReplaced(id)
      const isWhole = made && !isIncompleteScriptSplitDocument(made.content)
      return isWhole && findRenewal(made, text, renamedIn(store)).length === 0 ? made : []
    }),
  )
  const reasons = computed(() => {
    const { value: skill } = engine.skill
    const isDirectorScript = findDirectorScripts(projectId)
    if (mode.value === 'director')
      return new Map(
        [...range.texts.value].map(([id, text]) => [id, isDirectorScript(id, text) ? IS_DIRECTOR_SCRIPT : '']),
      )
    if (!skill) return new Map<string, string>()
    const order = { skill, modelKey: engine.selectedModelKey.value ?? '', userPrompt: wish() }
    const options = isAutomatic.value && optionsOf(skill)
    const { reasonOf } = compareWithOrder({ ...order, ...options })
    return new Map(standing.value.map((made) => [made.chapterId, reasonOf(made)]))
  })

  function warnOfRun(state: '已在' | '刚刚开始'): void {
    const { duration } = choices.setup.value
    const other =
      state === '已在' ? '这份拆分稿已经在生成；可以切换到其他分集或其他 Skill 并发拆分。' : '这份拆分稿刚刚开始生成。'
    const automatic = `当前模型的${duration}秒分镜${state}生成；可以切换其他模型或时长并发拆分。`
    message.warning(isAutomaticStoryboardSkillId(engine.selectedSkillId.value) ? automatic : other)
  }

  async function buildPayload(skillId: string, modelKey: string, chapterIds: string[]) {
    const setup = isAutomatic.value ? choices.setup.value : undefined
    const skill = await checkEngine(store.selectedProjectId, { mode: mode.value, skillId, modelKey, setup })
    if (isSkillRunning.value) return warnOfRun('刚刚开始')
    if (setup?.duration === '45') assertSkillSupports45Seconds(skill.version)
    const payload: SplitConfigConfirmPayload = {
      ...{ mode: mode.value, skill, modelKey, chapterIds },
      concurrency: range.effectiveConcurrency(),
      targetMode: range.targetMode.value,
      skipsMade: range.skipped.value.includes(OF_EQUAL_ORDER),
      userPrompt: wish(),
    }
    if (!setup) return payload
    const { storyboardOptions, skipped } = optionsOf(skill, document ? undefined : await saveCreative())
    if (skipped) message.warning(`本次${skipped}`)
    return { ...payload, storyboardOptions, storyboardAutoSoftCheckEnabled: setup.autoSoftCheckEnabled }
  }

  async function handleConfirm(): Promise<void> {
    const { value: skillId } = engine.selectedSkillId
    const { value: modelKey } = engine.selectedModelKey
    if (!skillId || !modelKey) return
    await range.readTexts()
    const chapterIds = range.targetIds()
    const verb = mode.value === 'director' ? '转化' : '拆分'
    if (!chapterIds.length) return void message.warning(`所选范围没有要${verb}的正文剧本。`)
    if (isSkillRunning.value) return warnOfRun('已在')
    isConfirming.value = true
    try {
      const payload = await buildPayload(skillId, modelKey, chapterIds)
      if (payload) emit(payload)
    } catch (error) {
      message.error(errorMessage(error, '拆分配置校验失败'))
    }
    isConfirming.value = false
  }

  void engine.refreshOptions()

  return {
    ...{ document, mode, isAutomatic, engine, range, choices, userPrompt, isConfirming, isSavingCreative },
    ...{ findReplaced, isSkillRunning, setSwitch, handleConfirm },
    ...{ rememberStoryboardConfiguration, saveStoryboardCreativeConfiguration },
  }
}

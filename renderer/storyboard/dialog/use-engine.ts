import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import type { CloudModelEntry } from '@shared/cloud/types'
import type { SkillScanEntry } from '@shared/skills/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { computed, ref, shallowRef, watch } from 'vue'
import { type ConfigMode, eligibleModels, isSkillEligible } from './skills'

/** Both come from the cloud account, and are asked for anew before a run starts. */
export async function fetchSkillsAndModels(projectId: string) {
  const [scan, lines] = await Promise.all([platformApi.scanProjectSkills(projectId), platformApi.fetchDuskmereModels()])
  return { scan, lines }
}

/** The skill and the model of the run. `preferred` is what an earlier run used. */
export function useEngine(mode: Readonly<{ value: ConfigMode }>, preferred: { skillId?: string; modelKey?: string }) {
  const store = useAppStore()
  const message = useMessage()
  const scanned = shallowRef<SkillScanEntry[]>([])
  const lines = shallowRef<CloudModelEntry[]>([])
  const selectedSkillId = ref<string | null>(null)
  const selectedModelKey = ref<string | null>(null)
  const isLoading = ref(false)

  const skills = computed(() => scanned.value.filter((skill) => isSkillEligible(skill, mode.value)))
  const models = computed(() => eligibleModels(lines.value))
  const skill = computed(() => skills.value.find(({ id }) => id === selectedSkillId.value))

  function chooseSkill(wanted?: string | null): void {
    const [only, ...others] = skills.value
    const listed = skills.value.find(({ id }) => id === wanted)
    selectedSkillId.value = (listed ?? (others.length ? undefined : only))?.id ?? null
  }

  const findModel = (key?: string | null) => models.value.find(({ value }) => value === key)
  /** The one that the author writes with. */
  const usualModel = computed(() => {
    const { aiProfiles, activeAiProfileId, model: current } = store.appSettings
    const active = aiProfiles.find(({ id }) => id === activeAiProfileId)?.model || current
    return findModel(active) ?? models.value.find(({ writing }) => writing?.isDefault) ?? models.value[0]
  })
  const model = computed(() => findModel(selectedModelKey.value))

  async function refreshOptions(): Promise<void> {
    const { currentProject, selectedChapterId } = store
    if (!currentProject) return
    isLoading.value = true
    try {
      await store.ensureChapterBodyLoaded(selectedChapterId)
      const { scan, lines: answer } = await fetchSkillsAndModels(currentProject.id)
      if (!scan.success) throw new Error(scan.error || '读取项目 Skill 失败')
      if (!answer.success) throw new Error(answer.error || '读取云端模型失败')
      scanned.value = scan.skills
      lines.value = answer.result.models
      chooseSkill(preferred.skillId)
      selectedModelKey.value = (findModel(preferred.modelKey) ?? usualModel.value)?.value ?? null
      if (scan.warning) message.warning(scan.warning)
    } catch (error) {
      scanned.value = []
      lines.value = []
      message.error(errorMessage(error, '拆分配置加载失败'))
    }
    isLoading.value = false
  }

  watch(mode, () => chooseSkill(selectedSkillId.value))

  return { skills, models, skill, model, usualModel, selectedSkillId, selectedModelKey, isLoading, refreshOptions }
}

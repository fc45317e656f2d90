import { AiCanceledError, isAiCanceled } from '@renderer/ai/client'
import { type TrackedRun, trackAi } from '@renderer/ai/tracked'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { errorMessage, nowIso } from '@shared/values'
import { withEarlierCard, withPalettePicture } from '@shared/visual-style/profile-changes'
import {
  CUSTOM_VISUAL_STYLE_PRESET_ID,
  type VisualStylePaletteCard,
  type VisualStyleRenderMode,
} from '@shared/visual-style/types'
import { useMessage } from 'naive-ui'
import { computed } from 'vue'
import { drawPalette } from './draw-palette'

const taskKeyOf = (projectId: string) => `project-palette:${projectId}`

export function useProjectPalette() {
  const store = useAppStore()
  const message = useMessage()
  const palette = computed(() => store.visualStyleProfile?.projectPalette)
  const isGenerating = computed(() => store.isAiTaskRunning(taskKeyOf(store.selectedProjectId)))

  async function paint(
    projectId: string,
    prompt: string,
    renderMode: VisualStyleRenderMode,
    { clientTaskId, signal }: TrackedRun,
  ) {
    signal.addEventListener('abort', () => platformApi.cancelAiTask(clientTaskId).catch(() => undefined))
    const order = { settings: store.appSettings, projectId, prompt, renderMode, clientTaskId }
    const paletteOf = { entityType: 'visual_style_profile', entityId: '' } as const
    const imagePath = await drawPalette({ ...order, paletteOf }, '图片模型没有返回色卡图片').finally(() => {
      if (signal.aborted) throw new AiCanceledError()
    })
    // The host has listed it, but a style that this page is about to save does not know it yet.
    store.updateVisualStyleProfileInProject(projectId, (profile) => withPalettePicture(profile, prompt, imagePath))
  }

  async function generateProjectPalette(): Promise<void> {
    const { selectedProjectId: projectId, visualStyleProfile: profile } = store
    const prompt = palette.value?.prompt.trim()
    if (isGenerating.value) return
    if (profile?.presetId !== CUSTOM_VISUAL_STYLE_PRESET_ID || !prompt) {
      return void message.warning('请先完成一次多图分析，并确认整体视觉圣经和11色色卡方案')
    }
    try {
      const task = {
        key: taskKeyOf(projectId),
        kind: 'cover',
        label: '生成项目通用色卡',
        timeoutMs: 0,
        isOneOrder: true,
      }
      await trackAi(task, (run) => paint(projectId, prompt, profile.renderMode, run))
      message.success('色卡资产图已生成；确认后可点击启用为项目通用色卡')
    } catch (error) {
      if (!isAiCanceled(error)) message.error(errorMessage(error, '项目通用色卡生成失败'))
    }
  }

  function toggleProjectPalette(enabled: boolean): void {
    if (!palette.value?.imagePath) return void message.warning('请先生成色卡资产图')
    const projectPalette = { ...palette.value, enabled, updatedAt: nowIso() }
    store.updateVisualStyleProfileInProject(store.selectedProjectId, (profile) => ({ ...profile, projectPalette }))
    message.success(enabled ? '项目通用色卡已启用，后续场景图将统一遵循该色卡' : '项目通用色卡已停用')
  }

  function takeEarlierCard(card: VisualStylePaletteCard): void {
    store.updateVisualStyleProfileInProject(store.selectedProjectId, (profile) => withEarlierCard(profile, card))
    message.success('已换回以前的色卡')
  }

  async function copyProjectPalettePrompt(): Promise<void> {
    if (!palette.value?.prompt) return
    try {
      await navigator.clipboard.writeText(palette.value.prompt)
      message.success('色卡生成提示词已复制')
    } catch {
      message.error('复制失败，请在弹窗中手动选择提示词')
    }
  }

  return {
    palette,
    isGenerating,
    generateProjectPalette,
    toggleProjectPalette,
    takeEarlierCard,
    copyProjectPalettePrompt,
  }
}

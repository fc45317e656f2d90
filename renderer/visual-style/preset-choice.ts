import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { characterCanvasStyleForPrompt } from '@shared/characters/image-prompt'
import { groupBy } from '@shared/values'
import { BUILT_IN_VISUAL_STYLE_PRESETS } from '@shared/visual-style/built-in-presets'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { applyVisualStylePreset, hasOwnStyleTexts } from '@shared/visual-style/profile-changes'
import { CUSTOM_VISUAL_STYLE_PRESET_ID, type VisualStyleProfile } from '@shared/visual-style/types'
import { useMessage } from 'naive-ui'
import { computed } from 'vue'
import { RENDER_MODE_LABELS } from './wording'

const NO_PROFILE = 'legacy'

export const PRESET_OPTIONS = [
  ...[...groupBy(BUILT_IN_VISUAL_STYLE_PRESETS, ({ group }) => group)].map(([group, presets]) => ({
    type: 'group' as const,
    key: group,
    label: group,
    children: presets.map(({ id, name }) => ({ value: id, label: name })),
  })),
  {
    type: 'group' as const,
    key: '其他',
    label: '其他',
    children: [
      { value: CUSTOM_VISUAL_STYLE_PRESET_ID, label: '自定义视觉风格' },
      { value: NO_PROFILE, label: '旧版三前缀（兼容模式）' },
    ],
  },
]

/** What goes with a profile, besides what any preset would bring back. */
function lossesOf(profile?: VisualStyleProfile | null): string[] {
  if (!profile) return []
  const { name, projectPalette, references, scene, characterCanvasStyle } = profile
  const parts = [
    [hasOwnStyleTexts(profile), `“${name}”的视觉圣经`],
    [projectPalette, '项目色卡'],
    [references.length, '参考图的设置'],
    [scene.artDirection, '环境设计'],
    [characterCanvasStyle, '角色图片风格'],
  ] as const
  return parts.filter(([isSet]) => isSet).map(([, part]) => part)
}

export function usePresetChoice() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()

  async function switchOff(): Promise<void> {
    const projectId = store.selectedProjectId
    const losses = lossesOf(store.visualStyleProfile)
    const warning = losses.length > 0 ? `${losses.join('、')}会一并丢失，不能恢复。` : ''
    const content = `将恢复旧版三前缀生成方式；已有图片和本地参考图文件不会删除。${warning}`
    if (await confirm({ title: '停用项目视觉风格', content, positiveText: '停用', danger: losses.length > 0 }))
      store.updateVisualStyleProfile(null, projectId)
  }

  function switchToCustom(): void {
    store.updateVisualStyleProfile(createCustomVisualStyleProfile(store.visualStyleProfile))
    message.success('已启用“自定义视觉风格”；请上传参考图并使用 GPT 生成视觉圣经')
  }

  async function mayReplaceStyle(): Promise<boolean> {
    const { selectedProjectId: projectId, visualStyleProfile: current } = store
    if (!current || !hasOwnStyleTexts(current)) return true
    const agreed = await confirm({
      title: '替换自定义视觉风格',
      content: `“${current.name}”的视觉圣经将被预设替换，写过的文字不能恢复；参考图和项目色卡会保留但停用，已有图片不受影响。`,
      positiveText: '替换',
      danger: true,
    })
    return agreed && store.selectedProjectId === projectId
  }

  async function switchToPreset(presetId: string): Promise<void> {
    if (!(await mayReplaceStyle())) return
    const profile = applyVisualStylePreset(store.visualStyleProfile, presetId)
    store.updateVisualStyleProfile(profile)
    message.success(
      `已启用“${profile.name}”${profile.references.length ? '；原参考图已保留但停用，请按新题材重新选择' : ''}`,
    )
  }

  const selectedPreset = computed({
    get: () => store.visualStyleProfile?.presetId ?? NO_PROFILE,
    set(presetId: string) {
      if (presetId === selectedPreset.value) return
      if (presetId === NO_PROFILE) void switchOff()
      else if (presetId === CUSTOM_VISUAL_STYLE_PRESET_ID) switchToCustom()
      else void switchToPreset(presetId)
    },
  })

  const peopleStyle = computed(() =>
    characterCanvasStyleForPrompt(store.visualStyleProfile, undefined, store.characterUnifiedPrefix),
  )

  /** People in another medium than everything else are sometimes meant, and more often overlooked. */
  const dissent = computed(() => {
    const [profile, style] = [store.visualStyleProfile, peopleStyle.value]
    return profile && style && style.renderMode !== profile.renderMode ? `角色图片另用“${style.name}”` : ''
  })

  const summary = computed(() => {
    const profile = store.visualStyleProfile
    const people = `角色用“${peopleStyle.value?.name}”`
    if (!profile) return `还没有统一画风：场景和道具只按统一前缀生成，${people}`
    const preset = BUILT_IN_VISUAL_STYLE_PRESETS.find(({ id }) => id === profile.presetId)
    return `${dissent.value ? '' : `${people} · `}${RENDER_MODE_LABELS[profile.renderMode]} · ${preset?.summary ?? profile.name}`
  })

  return { selectedPreset, summary, dissent }
}

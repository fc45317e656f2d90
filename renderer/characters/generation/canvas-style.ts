import type { AssetKit } from '@renderer/assets/kit'
import { characterCanvasStyleForPrompt } from '@shared/characters/image-prompt'
import type { CanvasImageStyle } from '@shared/visual-style/canvas-styles'
import { computed, proxyRefs, shallowRef } from 'vue'

export type CanvasStyleChoice = ReturnType<typeof useCanvasStyle>

/** The style of character pictures. Without a visual style profile to hold it, it lasts as long as the panel. */
export function useCanvasStyle({ store, message }: AssetKit) {
  const held = shallowRef(new Map<string, CanvasImageStyle>())
  const inProject = (projectId: string) =>
    characterCanvasStyleForPrompt(store.getProjectWorkspace(projectId).visualStyleProfile, held.value.get(projectId))

  function updateCharacterCanvasStyle(style: CanvasImageStyle): void {
    held.value = new Map(held.value).set(store.selectedProjectId, style)
    const profile = store.visualStyleProfile
    if (profile) store.updateVisualStyleProfile({ ...profile, characterCanvasStyle: { ...style } })
    const caveat = profile ? '' : '（当前项目视觉圣经未启用，选择会在本次会话生效）'
    message.success(`角色图片风格已切换为“${style.name}”${caveat}`)
  }

  return proxyRefs({
    current: computed(() => inProject(store.selectedProjectId)),
    inProject,
    updateCharacterCanvasStyle,
  })
}

import type { AssetKit } from '@renderer/assets/kit'
import type { CanvasImageStyle } from '@shared/visual-style/canvas-styles'
import { computed, proxyRefs } from 'vue'

export type CanvasStyleChoice = ReturnType<typeof useCanvasStyle>

/** The style of character pictures. Without a visual style profile to hold it, it lasts as long as the studio runs. */
export function useCanvasStyle({ store, message }: AssetKit) {
  function updateCharacterCanvasStyle(style: CanvasImageStyle): void {
    store.chooseCharacterCanvasStyle(style)
    const caveat = store.visualStyleProfile ? '' : '（当前项目视觉圣经未启用，选择会在本次会话生效）'
    message.success(`角色图片风格已切换为“${style.name}”${caveat}`)
  }

  return proxyRefs({
    current: computed(() => store.characterCanvasStyleOf()),
    inProject: store.characterCanvasStyleOf,
    updateCharacterCanvasStyle,
  })
}

import { createThemeOverrides } from '@renderer/design/theme/chosen-overrides'
import { createHouseOverrides } from '@renderer/design/theme/house-overrides'
import { createRootVariables } from '@renderer/design/theme/root-variables'
import { type Look, triedLook } from '@renderer/design/theme/tried-look'
import { isOffered, platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { darkTheme } from 'naive-ui'
import { computed, watch, watchEffect } from 'vue'

export function useTheme() {
  const store = useAppStore()
  // Computed one by one, so that a change of any other setting restyles nothing.
  const storedDark = computed(() => store.appSettings.darkMode)
  const darkStyle = computed(() => store.appSettings.darkModeStyle)
  const look = computed<Look>(() => triedLook.value ?? [store.theme, storedDark.value, darkStyle.value])
  const dark = computed(() => look.value[1])

  // On the document's root, since menus and dialogs are attached to the body.
  watchEffect(() => {
    const root = document.documentElement
    root.classList.toggle('dark-mode', dark.value)
    root.classList.toggle('platform-darwin', navigator.platform.startsWith('Mac'))
    for (const [name, value] of Object.entries(createRootVariables(...look.value))) root.style.setProperty(name, value)
  })

  watch(
    () => store.appSettings.uiScale,
    (scale) => isOffered('setZoomFactor') && platformApi.setZoomFactor(scale),
  )

  return {
    kitTheme: computed(() => (dark.value ? darkTheme : null)),
    chosenOverrides: computed(() => createThemeOverrides(...look.value)),
    houseOverrides: computed(() => createHouseOverrides(...look.value)),
  }
}

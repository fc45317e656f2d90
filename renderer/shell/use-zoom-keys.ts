import { isOffered } from '@renderer/platform/api'
import { nextScale } from '@renderer/settings/ui-scales'
import { useAppStore } from '@renderer/store'

/** Ctrl with +, − and 0 as in every browser, but kept like the size chosen in the settings. */
export function useZoomKeys(): void {
  if (!isOffered('setZoomFactor')) return
  const store = useAppStore()
  const scaleFor = (key: string): number | undefined => {
    const { uiScale } = store.appSettings
    if (key === '+' || key === '=') return nextScale(uiScale, 1)
    if (key === '-') return nextScale(uiScale, -1)
    return key === '0' ? 1 : undefined
  }
  document.addEventListener('keydown', (event) => {
    const scale = (event.ctrlKey || event.metaKey) && !event.altKey ? scaleFor(event.key) : undefined
    if (scale === undefined) return
    event.preventDefault()
    store.updateAppSetting('uiScale', scale)
  })
}

import { useAppStore } from '@renderer/store'
import { getImageProviderPreset } from '@shared/images/provider-presets'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { computed } from 'vue'

/** A page's settings hold the cloud's image line or none. */
export function useImageLine() {
  const store = useAppStore()
  const isReady = computed(() => store.appSettings.imageProvider === CLOUD_IMAGE_PROVIDER)
  const preset = computed(() => getImageProviderPreset(store.appSettings.imageProvider))
  const takesReferences = computed(() => preset.value.supportsImageReferences)
  const summary = computed(() => (isReady.value ? preset.value.label : '封面生成暂未接入当前云端线路。'))

  function enable(): void {
    store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
    store.updateAppSetting('imageModel', CLOUD_IMAGE_MODEL)
  }

  return { isReady, takesReferences, summary, enable }
}

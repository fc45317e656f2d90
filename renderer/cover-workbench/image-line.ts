import { useAppStore } from '@renderer/store'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { computed } from 'vue'

/** A page's settings hold the cloud's image line or none. */
export function useImageLine() {
  const store = useAppStore()
  const isReady = computed(() => store.appSettings.imageProvider === CLOUD_IMAGE_PROVIDER)
  const summary = computed(() => (isReady.value ? '云端GPT 作图专线 V2' : '封面生成暂未接入当前云端线路。'))

  function enable(): void {
    store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
    store.updateAppSetting('imageModel', CLOUD_IMAGE_MODEL)
  }

  return { isReady, summary, enable }
}

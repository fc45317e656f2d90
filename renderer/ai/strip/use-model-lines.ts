import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { isUnsupportedLocalRoute, supportedLines } from '@shared/cloud/supported-lines'
import type { CloudModelCatalog, ReplacedWritingLine } from '@shared/cloud/types'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { noteWritingLines } from '../context/rooms'

const writingLabels = shallowRef<ReadonlyMap<string, string>>(new Map())

/** What the account calls a writing line, by its key or by the model that it names; else the model. */
export function writingLineLabel(modelKey: string): string {
  const modelOf = (key: string) => key.trim().split('::').at(-1) ?? ''
  const model = modelOf(modelKey)
  const sameModel = () => [...writingLabels.value].find(([key]) => modelOf(key) === model)?.[1]
  return writingLabels.value.get(modelKey.trim()) ?? sameModel() ?? model
}

/** The account's writing and image lines. Every refresh moves the settings off a line that is gone. */
export function useModelLines(warn: (text: string) => unknown) {
  const store = useAppStore()
  const catalog = shallowRef<CloudModelCatalog | null>(null)
  const isFetchingModels = ref(false)
  let latestRequest = 0
  onScopeDispose(() => latestRequest++)

  const writingLines = computed(() => supportedLines(catalog.value?.models ?? []))
  const imageLines = computed(() => supportedLines(catalog.value?.imageModels ?? []))
  const selectionMode = computed(() => {
    const { aiProfiles, activeAiProfileId, modelSelectionMode } = store.appSettings
    return aiProfiles.find(({ id }) => id === activeAiProfileId)?.modelSelectionMode ?? modelSelectionMode
  })

  function chooseImageModel(model: string): void {
    if (!imageLines.value.some(({ value }) => value === model)) return
    store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
    store.updateAppSetting('imageModel', model)
    store.updateAppSetting('imageApiKey', '')
    store.updateAppSetting('imageBaseUrl', '')
  }

  function correctWritingModel(preferred: string): void {
    if (!preferred || isUnsupportedLocalRoute(preferred)) return
    const { model } = store.appSettings
    const isManual = selectionMode.value === 'manual'
    if (isManual ? writingLines.value.some(({ value }) => value === model) : model === preferred) return
    if (isManual) warn('原手动选择的模型已下架，已切回云端默认模型。')
    store.updateActiveAiProfileModel(preferred, 'cloud-default')
  }

  function correctImageModel(preferred: string): void {
    const { imageProvider, imageModel } = store.appSettings
    const findLine = (model: string) => imageLines.value.find(({ value }) => value === model)
    const next = findLine(preferred)
    if (imageProvider !== CLOUD_IMAGE_PROVIDER || findLine(imageModel) || !next) return
    // The one with which pictures are switched on was chosen by nobody.
    if (imageModel !== CLOUD_IMAGE_MODEL) warn(`原来选的作图线路已下架，已换成“${next.label}”。`)
    chooseImageModel(preferred)
  }

  async function handleFetchModels(): Promise<void> {
    const request = ++latestRequest
    isFetchingModels.value = true
    const answer = await platformApi.fetchDuskmereModels().catch(() => undefined)
    if (request !== latestRequest) return
    isFetchingModels.value = false
    catalog.value = answer?.success ? answer.result : null
    if (!catalog.value) return
    noteWritingLines(writingLines.value)
    writingLabels.value = new Map(writingLines.value.map(({ value, label }) => [value, label]))
    correctWritingModel(catalog.value.preferredModel)
    correctImageModel(catalog.value.preferredImageModel ?? '')
  }

  const told = new Set<string>()
  /** A conversation or a storyboard can have a line of its own, which the settings do not name. */
  async function tellReplaced({ model, usedInstead }: ReplacedWritingLine): Promise<void> {
    if (told.has(model)) return
    told.add(model)
    const isChosen = () => selectionMode.value === 'manual' && model === store.appSettings.model
    if (isChosen()) {
      await handleFetchModels()
      // The settings have moved, which was told.
      if (!isChosen()) return
    }
    warn(`“${writingLineLabel(model)}”已下架，这里改由云端默认的“${usedInstead}”回答，按它计费。`)
  }
  onScopeDispose(platformApi.onWritingLineReplaced(tellReplaced))

  return { catalog, writingLines, imageLines, selectionMode, isFetchingModels, handleFetchModels, chooseImageModel }
}

import { useAppStore } from '@renderer/store'
import { tellOutdated } from '@renderer/store/outdated'
import { assetInventory, meantInEpisode } from '@shared/episodes/inventory'
import { renamedIn } from '@shared/episodes/name-index'
import type { EpisodeTexts } from '@shared/episodes/types'
import { resolveEpisodeImageOverride } from '@shared/images/image-overrides'
import { isOfScript } from '@shared/storyboard/present-names'
import type { ScriptSplitAssetBinding } from '@shared/storyboard/units/bindings'
import { productionInput } from '@shared/storyboard/units/document-input'
import { errorMessage } from '@shared/values'
import { computed, onWatcherCleanup, proxyRefs, type Ref, ref, shallowRef, watch } from 'vue'
import { requestEpisodeAssetAudit } from '../audit-client'
import type { EpisodeAssetAuditResult } from '../audit-types'
import { auditedDocument } from './audit-input'
import type { SegmentContext } from './use-episode-assets'

const AUDIT_DELAY_MS = 400

export type EpisodeAudit = ReturnType<typeof useEpisodeAudit>

/** Audits the open episode after every pause in its changes, as long as the panel is shown. */
export function useEpisodeAudit(isShown: Readonly<Ref<boolean>>, texts: () => EpisodeTexts | undefined) {
  const store = useAppStore()
  const pending = ref(false)
  const result = shallowRef<EpisodeAssetAuditResult>()
  const error = ref('')
  const segmentId = ref('')

  const document = computed(() =>
    auditedDocument(store.chapterParallelDocuments, store.selectedChapterId, store.selectedChapterParallelDocument?.id),
  )
  const outdated = computed(() => {
    const text = texts()?.chapterPlainText
    const isOld = text && document.value && !isOfScript(document.value, text, renamedIn(store))
    return isOld ? tellOutdated(store, 'storyboards', [store.selectedChapterId]) : ''
  })
  const segments = computed(() => result.value?.segments ?? [])
  const segment = computed(() => segments.value.find(({ id }) => id === segmentId.value))
  const inventory = computed(() => assetInventory(store.characters, store.sceneLocations, store.propItems))
  const meant = computed(() => meantInEpisode(inventory.value, store.selectedChapter?.assetAssociationOverrides))
  /** What the author looks at. An answer to something that was begun in another scope is not reported. */
  const scope = computed(() =>
    JSON.stringify([store.selectedProjectId, store.selectedChapterId, document.value?.id, segmentId.value]),
  )
  const segmentContext = computed((): SegmentContext | undefined => {
    if (!segment.value || !document.value) return undefined
    const episodeSegments = segments.value.map(({ rawBlock }) => rawBlock)
    return { documentId: document.value.id, segmentText: segment.value.rawBlock, episodeSegments }
  })

  /** The look that the author has chosen for the segment or the episode, else the suggested one. */
  function shownLook({ assetId, appearanceName }: ScriptSplitAssetBinding): string {
    const character = store.characters.find(({ id }) => id === assetId)
    const overrides = store.chapters.find(({ id }) => id === store.selectedChapterId)?.assetAssociationOverrides
    const query = {
      assetKey: `character:${assetId}`,
      images: character?.characterImages ?? [],
      ...segmentContext.value,
    }
    const chosen = resolveEpisodeImageOverride(overrides, query)
    const look = chosen && character?.appearanceVariants.find(({ images }) => images.includes(chosen))
    return look ? look.name : appearanceName
  }
  const matched = computed(() => {
    const bindings = segment.value?.suggestedAssetBindings ?? []
    const names = bindings.map((binding) => ({ name: binding.assetName, look: shownLook(binding) }))
    return [...new Set(names.map(({ name, look }) => (look ? `${name}（${look}）` : name)))]
  })

  async function run(episode: EpisodeTexts, signal: AbortSignal): Promise<void> {
    const request = { assets: meant.value, document: document.value && productionInput(document.value), episode }
    try {
      const reply = await requestEpisodeAssetAudit(request, signal)
      result.value = reply.result
      error.value = reply.error ?? ''
      if (!segment.value) segmentId.value = segments.value[0]?.id ?? ''
    } catch (failure) {
      if (signal.aborted) return
      error.value = errorMessage(failure)
    }
    pending.value = false
  }

  watch(
    [
      isShown,
      texts,
      meant,
      () => document.value?.id,
      () => document.value?.content,
      () => document.value?.sourceChapterContentHash,
      () => `${store.selectedProjectId}/${store.selectedChapterId}`,
    ],
    ([isVisible, episode, ...now], before) => {
      pending.value = isVisible && !!episode
      error.value = ''
      if (!episode || now.at(-1) !== before.at(-1)) result.value = undefined
      if (!isVisible || !episode) return
      const replaced = new AbortController()
      const timer = setTimeout(() => void run(episode, replaced.signal), AUDIT_DELAY_MS)
      onWatcherCleanup(() => {
        clearTimeout(timer)
        replaced.abort()
      })
    },
    { immediate: true },
  )

  return proxyRefs({
    ...{ pending, result, error, document, outdated, inventory },
    ...{ segments, segment, segmentId, segmentContext, matched, scope },
  })
}

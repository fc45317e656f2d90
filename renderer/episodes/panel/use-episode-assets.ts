import { useAssetKit } from '@renderer/assets/kit'
import { useAppStore } from '@renderer/store'
import { chosenImagesOf, setChosenImages } from '@renderer/storyboard/chosen-images'
import { ASSET_KINDS, type AssetRecord } from '@shared/assets/kinds'
import { recordNames } from '@shared/assets/record-names'
import { applyChange } from '@shared/changes/apply-change'
import type { Change } from '@shared/changes/types'
import { bookOf } from '@shared/chapters/book'
import { createEpisodeAssetResolver } from '@shared/episodes/resolve'
import type { AssetKind, EpisodeAssets as BookAssets, EpisodeTexts } from '@shared/episodes/types'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { resolveEpisodeImageOverride } from '@shared/images/image-overrides'
import { ASSET_ENTITY_TYPES, type ChapterAssetAssociationOverrides } from '@shared/images/types'
import { MAX_SCRIPT_SPLIT_ASSET_IMAGES } from '@shared/storyboard/split-context'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { isSameValue } from '@shared/values'
import { computed, proxyRefs, type Ref, reactive, shallowRef, watch } from 'vue'
import { withAsset, withAssociations } from './associations'
import { bookCard, type EpisodeAssetCard, type RetainedCard, retainCards, temporaryCard } from './cards'

export type EpisodeAssets = ReturnType<typeof useEpisodeAssets>

/** The segment of the episode's split document that the author is looking at. */
export interface SegmentContext {
  documentId: string
  segmentText: string
  /** The texts of all segments. */
  episodeSegments: readonly string[]
}

const NOTHING_CHOSEN = normalizeChapterAssetAssociationOverrides()

/** The assets of the open episode. Its text is not read while the panel is hidden. */
export function useEpisodeAssets(
  isShown: Readonly<Ref<boolean>>,
  isReadonly: Readonly<Ref<boolean>>,
  segment: () => SegmentContext | undefined,
) {
  const store = useAppStore()
  const kits = {
    character: useAssetKit(ASSET_KINDS.character),
    scene: useAssetKit(ASSET_KINDS.scene),
    prop: useAssetKit(ASSET_KINDS.prop),
  }
  const { message } = kits.character
  /** By card, the picture that the author turned to and has not made a choice of. */
  const browsed = reactive(new Map<string, string>())

  const recordsOf = (kind: AssetKind): readonly AssetRecord[] => kits[kind].records()
  const recordOf = (kind: AssetKind, id: string) => recordsOf(kind).find((record) => record.id === id)
  /** Two houses may have a 卧室 each, and one of them stays out of the episode. */
  const names = {
    character: computed(() => recordNames(recordsOf('character'), store)),
    scene: computed(() => recordNames(recordsOf('scene'), store)),
    prop: computed(() => recordNames(recordsOf('prop'), store)),
  }
  const nameOf = (kind: AssetKind, { id, name }: AssetRecord) => names[kind].value.get(id) ?? name
  const overrides = computed(() => store.selectedChapter?.assetAssociationOverrides ?? NOTHING_CHOSEN)

  /** The same object until a text changes. Nothing before the body is loaded: an empty one would name nobody. */
  const texts = computed<EpisodeTexts | undefined>((before) => {
    if (before && !isShown.value) return before
    const chapter = store.selectedChapter
    if (!chapter || store.getChapterBodyLoadState(chapter.id) !== 'loaded') return undefined
    const item = bookOf(store).itemOf(chapter)
    const next = {
      chapterId: chapter.id,
      chapterTitle: chapter.title,
      chapterSummary: chapter.summary,
      chapterPlainText: getPlainTextFromEditorContent(chapter.content),
      outlineTitle: item?.title ?? '',
      outlineConflict: item?.conflict ?? '',
      outlineSummary: item?.summary ?? '',
    }
    return before && JSON.stringify(before) === JSON.stringify(next) ? before : next
  })
  const chapters = computed<NonNullable<BookAssets['chapters']>>((before) => {
    const titled = store.chapters.map(({ id, title }) => ({ id, title }))
    return before && isSameValue(before, titled) ? before : titled
  })
  const resolver = computed(() =>
    createEpisodeAssetResolver({
      characters: store.characters,
      scenes: store.sceneLocations,
      props: store.propItems,
      chapters: chapters.value,
    }),
  )
  const associations = computed(() => resolver.value({ ...texts.value, overrides: overrides.value }))
  const cards = computed((): EpisodeAssetCard[] => {
    const { characters, scenes, props } = associations.value
    const effective = { character: characters, scene: scenes, prop: props }
    const ofBook = ASSET_ENTITY_TYPES.flatMap((kind) => {
      const records = new Map(recordsOf(kind).map((record) => [record.id, record]))
      return effective[kind].flatMap(({ id, source }) => {
        const record = records.get(id)
        return record ? { ...bookCard(kind, record, source), name: nameOf(kind, record) } : []
      })
    })
    return [...ofBook, ...overrides.value.temporaryImages.map(temporaryCard)]
  })

  const retained = shallowRef<readonly RetainedCard[]>([])
  watch(
    cards,
    (current) => {
      const keys = new Set(ASSET_ENTITY_TYPES.flatMap((kind) => recordsOf(kind).map(({ id }) => `${kind}:${id}`)))
      retained.value = retainCards(retained.value, current, (key) => keys.has(key), Date.now())
    },
    { immediate: true },
  )

  // Which picture a card shows

  function shownImage({ key, kind, images }: EpisodeAssetCard): string {
    const own = (image?: string) => (image && images.includes(image) ? image : undefined)
    const override = () =>
      kind === 'temporary'
        ? undefined
        : resolveEpisodeImageOverride(overrides.value, { assetKey: key, images, ...segment() })
    return own(browsed.get(key)) ?? override() ?? selectedImages({ key, images })[0] ?? images[0] ?? ''
  }

  function step(card: EpisodeAssetCard, direction: 1 | -1): void {
    const { length } = card.images
    const next = card.images[(card.images.indexOf(shownImage(card)) + direction + length) % length]
    if (next) browsed.set(card.key, next)
  }

  // Which pictures go with the script split

  const chosen = computed(() => chosenImagesOf(store.selectedProjectId, store.selectedChapterId))

  function selectedImages({ key, images }: Pick<EpisodeAssetCard, 'key' | 'images'>): string[] {
    return chosen.value[key]?.filter((image) => images.includes(image)) ?? []
  }

  const selectedCount = computed(() => cards.value.reduce((sum, card) => sum + selectedImages(card).length, 0))

  /** What no card shows any more falls away with it. */
  function select(card: EpisodeAssetCard, images: readonly string[]): void {
    const kept = cards.value.map((each) => [each.key, each.key === card.key ? images : selectedImages(each)] as const)
    setChosenImages(store.selectedProjectId, store.selectedChapterId, Object.fromEntries(kept))
  }

  function toggleScriptSplitSelection(card: EpisodeAssetCard): void {
    const image = shownImage(card)
    const before = selectedImages(card)
    const isSelected = before.includes(image)
    if (!image) return
    if (!isSelected && selectedCount.value >= MAX_SCRIPT_SPLIT_ASSET_IMAGES)
      return void message.warning(`一次拆剧本最多选择 ${MAX_SCRIPT_SPLIT_ASSET_IMAGES} 张图片`)
    select(card, isSelected ? before.filter((each) => each !== image) : [...before, image])
  }

  // What belongs to the episode

  const automaticIds = computed(() => ({
    character: new Set(associations.value.automaticCharacterIds),
    scene: new Set(associations.value.automaticSceneLocationIds),
    prop: new Set(associations.value.automaticPropItemIds),
  }))

  function change(next: ChapterAssetAssociationOverrides): void {
    store.updateChapterAssetAssociationOverrides(store.selectedChapterId, next)
  }

  /** An asset of the book can be put back; nothing else lists what belongs to this episode alone. */
  const mayRemove = ({ name }: EpisodeAssetCard) =>
    kits.character.confirm({
      title: '移除临时素材',
      content: `“${name}”只属于本集，移除后不能恢复。`,
      positiveText: '移除',
    })

  async function removeCard(card: EpisodeAssetCard): Promise<void> {
    const { key, kind, id, source } = card
    if (isReadonly.value || (kind === 'temporary' && !(await mayRemove(card)))) return
    const held = overrides.value
    select(card, [])
    if (kind !== 'temporary') change(withAsset(held, kind, id, false, source === 'automatic'))
    else change({ ...held, temporaryImages: held.temporaryImages.filter((image) => `temporary:${image.id}` !== key) })
  }

  /** Only the six lists: pictures are no business of a draft of them. */
  function putAssociations(next: ChapterAssetAssociationOverrides): void {
    change(withAssociations(overrides.value, next, (kind, id) => !!recordOf(kind, id)))
  }

  /** Another window may have chosen as well while the draft was open. */
  function saveAssociations(draft: Change<ChapterAssetAssociationOverrides>): void {
    putAssociations(applyChange(overrides.value, draft, { late: 'stands' }).value)
  }

  return proxyRefs({
    ...{ store, message, kits, isReadonly, browsed, overrides, texts, cards, retained, automaticIds },
    ...{ recordsOf, recordOf, nameOf, segment, shownImage, step, selectedImages, selectedCount, select },
    ...{ toggleScriptSplitSelection, removeCard, saveAssociations },
    resetAssociations: () => putAssociations(NOTHING_CHOSEN),
  })
}

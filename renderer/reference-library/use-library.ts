import { useAppStore } from '@renderer/store'
import { buildReferenceAssetLibraries, type ReferenceAssetLibrary } from '@shared/knowledge/asset-library'
import { buildKnowledgeCenterState } from '@shared/knowledge/center'
import type { KnowledgeDocumentView } from '@shared/knowledge/document-view'
import { isReferenceDocument } from '@shared/knowledge/reference-documents'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import { searchForm } from '@shared/text/search'
import { cachedFor, groupBy } from '@shared/values'
import { computed, proxyRefs, ref, watch } from 'vue'
import { documentTypeKey, documentTypeLabel } from './labels'
import { matchesWords, type SearchWord, searchWords } from './search-words'
import { selectedAssetId, selectedDocumentId, selectedDocumentType, selectReferenceAsset } from './selection'

const foldedHead = cachedFor(({ title, summary, keywords, sourceLabel }: KnowledgeDocument) =>
  searchForm([title, summary, sourceLabel, ...keywords].join('\n')),
)

/** Bodies are searched as they are: folding ten thousand of them would hold up the typing. */
const matchesDocument = (document: KnowledgeDocument, words: readonly SearchWord[]) =>
  words.every(({ typed, folded }) => foldedHead(document).includes(folded) || document.content.includes(typed))

const matchesAsset = ({ title, fileName, source, topKeywords }: ReferenceAssetLibrary, words: readonly SearchWord[]) =>
  matchesWords(words, title, fileName, source, ...topKeywords)

export type ReferenceLibrary = ReturnType<typeof useReferenceLibrary>

/** What the library page shows. It is worked out only while the page is open. */
export function useReferenceLibrary() {
  const store = useAppStore()
  const search = ref('')
  const words = computed(() => searchWords(search.value))

  const center = computed(() => buildKnowledgeCenterState(store.knowledgeDocuments))
  const views = computed(() => new Map(center.value.documents.map((view) => [view.document.id, view])))
  const assets = computed(() => buildReferenceAssetLibraries(store.referenceWorks, center.value.documents))

  /** Documents that stand here more than once. Those of projects are not listed on this page. */
  const repeated = computed(() =>
    center.value.documents.flatMap(({ document, duplicateGroupId }) =>
      duplicateGroupId && isReferenceDocument(document) ? document : [],
    ),
  )
  const wantsRepeated = ref(false)
  const showsRepeated = computed({
    get: () => wantsRepeated.value && repeated.value.length > 0,
    set: (shows) => (wantsRepeated.value = shows),
  })
  // Those that come later are not looked through unasked.
  watch(repeated, ({ length }) => (wantsRepeated.value &&= length > 0))

  /** The ids of the documents that are looked for; undefined when nothing is. */
  const hits = computed(() => {
    if (words.value.length === 0 && !showsRepeated.value) return undefined
    const searched = showsRepeated.value ? repeated.value : store.knowledgeDocuments
    return new Set(searched.filter((document) => matchesDocument(document, words.value)).map(({ id }) => id))
  })
  const shownAssets = computed(() => {
    const found = hits.value
    if (!found) return assets.value
    const isNamed = (asset: ReferenceAssetLibrary) => !showsRepeated.value && matchesAsset(asset, words.value)
    return assets.value.filter((asset) => isNamed(asset) || asset.relatedDocumentIds.some((id) => found.has(id)))
  })
  // What is shown without having been chosen stays, too, when a run in the background changes the order.
  const asset = computed<ReferenceAssetLibrary | undefined>((shown) => {
    const find = (wanted?: string) => shownAssets.value.find(({ id }) => id === wanted)
    return find(selectedAssetId.value) ?? find(shown?.id) ?? shownAssets.value[0]
  })

  /** What the search finds of the work, else all of it. By type: nodes of ten chapters do not stand among those of one. */
  const documentsByType = computed(() => {
    const own = asset.value?.relatedDocumentIds.flatMap((id) => views.value.get(id) ?? []) ?? []
    const found = own.filter(({ document }) => hits.value?.has(document.id))
    return groupBy(found.length > 0 ? found : own, documentTypeKey)
  })
  const documentTypes = computed(() =>
    [...documentsByType.value].map(([value, [first, ...others]]) => ({
      value,
      label: `${first ? documentTypeLabel(first) : value} ${others.length + 1}`,
    })),
  )
  const documentType = computed({
    get: () => (documentsByType.value.has(selectedDocumentType.value) ? selectedDocumentType.value : ''),
    set: (type) => (selectedDocumentType.value = type),
  })
  const documents = computed(
    (): KnowledgeDocumentView[] =>
      documentsByType.value.get(documentType.value) ?? [...documentsByType.value.values()].flat(),
  )
  const document = computed<KnowledgeDocumentView | undefined>((shown) => {
    const find = (wanted?: string) => documents.value.find((view) => view.document.id === wanted)
    return find(selectedDocumentId.value) ?? find(shown?.document.id) ?? documents.value[0]
  })

  return proxyRefs({
    search,
    documentCount: computed(() => center.value.stats.referenceDocuments),
    repeatedCount: computed(() => repeated.value.length),
    showsRepeated,
    assets,
    shownAssets,
    asset,
    selectAsset: (id: string) => selectReferenceAsset(id),
    documentTypes,
    documentType,
    documents,
    document,
    selectDocument: (id: string) => void (selectedDocumentId.value = id),
  })
}

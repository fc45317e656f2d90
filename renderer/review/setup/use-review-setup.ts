import { useAppStore } from '@renderer/store'
import { plotOfEpisode } from '@renderer/store/chapters/episode-text'
import type { ScopeChapter } from '@shared/ai/tasks/review'
import { estimateJsonTokens } from '@shared/ai/token-estimate'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { createChangesReader } from '@shared/opening/author-changes'
import { PEOPLE_AND_RULES, type ShortDramaReviewContextSnapshot } from '@shared/review/basis'
import { RANGE_SPECIALTIES } from '@shared/review/checks'
import {
  basisDocumentsInForce,
  gatherReviewBasis,
  prepareShortDramaReviewContextSnapshot,
} from '@shared/review/project-basis'
import { planChapterReviewGlobalChunks, type ReviewModel } from '@shared/review/range-chunks'
import type { ChapterReviewConfiguration } from '@shared/review/resume'
import type { ReviewScope } from '@shared/review/vocabulary'
import { clamp, errorMessage, isSameValue, nowIso } from '@shared/values'
import { computed, ref, watch } from 'vue'
import { keepsCache, readReviewLine } from '../review-line'
import { readLatestDeepReport } from '../stored'
import { describeBaseline, describePlan, type ReviewType } from './choices'

/** The requests for each episode. */
const CHANNELS = { light: 2, deep: 3, 'dialogue-doctor': 1, 'script-doctor': 1 }
/** In tokens: the standards, rules and forms in each request. */
const STANDARDS = 12_000

/** What a review will order. */
function describeCost(
  type: ReviewType,
  line: ReviewModel,
  scope: readonly ScopeChapter[],
  basis: ShortDramaReviewContextSnapshot,
  warmsUp: boolean,
): string {
  const chunks = type === 'deep' && scope.length > 1 ? planChapterReviewGlobalChunks(line, scope, basis) : []
  const readings = RANGE_SPECIALTIES.length + Number(warmsUp)
  const syntheses = chunks.length > 1 ? RANGE_SPECIALTIES.length : 0
  const calls = scope.length * CHANNELS[type] + chunks.length * readings + syntheses
  const texts = estimateJsonTokens(scope) * CHANNELS[type] + estimateJsonTokens(chunks) * readings
  const tokens = texts + calls * (STANDARDS + estimateJsonTokens(basis))
  return `约 ${calls} 次 AI 调用，共发送约 ${Math.ceil(tokens / 10_000).toLocaleString('en-US')} 万 token`
}

export const MAX_WINDOW = 10

const copyOf = <Value>(value: Value): Value => JSON.parse(JSON.stringify(value))

/** The choices of one review. Editing its basis never changes the project. */
export function useReviewSetup() {
  const store = useAppStore()
  const type = ref<ReviewType>('light')
  const chosenScope = ref<ReviewScope>('chapter')
  const windowSize = ref<number | null>(MAX_WINDOW)
  const windowStartId = ref('')
  const basis = ref<Required<ShortDramaReviewContextSnapshot>>()
  const original = ref<Required<ShortDramaReviewContextSnapshot>>()
  const baselineText = ref('')
  const line = ref<ReviewModel>({ value: '' })

  const scope = computed({
    get: () => (type.value === 'script-doctor' ? 'chapter' : chosenScope.value),
    set: (value) => (chosenScope.value = value),
  })
  const selectedChapters = computed(() => {
    if (scope.value === 'full-book') return chaptersOfBook(store.chapters)
    if (scope.value === 'chapter') return store.selectedChapter ? [store.selectedChapter] : []
    const chapters = chaptersOfBook(store.chapters, windowStartId.value)
    const start = chapters.findIndex(({ id }) => id === windowStartId.value)
    return chapters.slice(start, start + (windowSize.value ?? 1))
  })
  const volumesInScope = computed(() => [...new Set(selectedChapters.value.map(({ volumeId }) => volumeId))].join('\n'))
  const written = computed(() => selectedChapters.value.filter(({ id }) => store.getChapterWordCount(id)))
  const writtenCount = computed(() => written.value.length)
  /** The page has no bodies, but knows how long they are. */
  const scopeToRead = computed(() =>
    written.value.map((chapter) => ({
      chapterId: chapter.id,
      title: chapter.title,
      summary: plotOfEpisode(store, store.selectedProjectId, chapter),
      content: '字'.repeat(store.getChapterWordCount(chapter.id)),
    })),
  )
  const cost = computed(() => {
    if (!basis.value || !writtenCount.value) return ''
    const warmsUp = keepsCache(store, store.selectedProjectId, store.appSettings.model)
    const told = prepareShortDramaReviewContextSnapshot(basis.value)
    return describeCost(type.value, line.value, scopeToRead.value, told, warmsUp)
  })

  function resetFromProject(): void {
    if (!store.currentProject) return
    original.value = gatherReviewBasis(
      store.currentProject,
      store.currentWorkspace,
      store.projectConstraints,
      createChangesReader(store.currentWorkspace, store.currentProject, selectedChapters.value.at(-1)?.id),
      scope.value === 'full-book' ? undefined : selectedChapters.value[0]?.id,
    )
    basis.value = copyOf(original.value)
    chooseDocuments()
  }

  /** Of a drama in several volumes, those that hold in the episodes. What the author has chosen himself stays. */
  function chooseDocuments(): void {
    const { outlineVolumes } = store.currentWorkspace
    if (!basis.value || !original.value || outlineVolumes.length < 2 || !volumesInScope.value) return
    const inForce = basisDocumentsInForce(outlineVolumes, volumesInScope.value.split('\n'))
    for (const [index, known] of original.value.workflowDocuments.entries()) {
      const document = basis.value.workflowDocuments[index]
      const included = inForce.has(known.key)
      if (document?.included === known.included) document.included = included
      known.included = included
    }
  }
  watch(volumesInScope, chooseDocuments)

  const isBasisEdited = computed(() => JSON.stringify(basis.value) !== JSON.stringify(original.value))
  /** A thread that a later episode closes is open in those chosen. */
  watch([scope, windowStartId, windowSize], () => {
    if (!basis.value) return
    // These are the author's alone: the project holds nothing that could take their place.
    const { userFocus, protectedCreativeDecisions } = basis.value
    if (!isSameValue({ ...basis.value, userFocus: '', protectedCreativeDecisions: '' }, original.value)) return
    resetFromProject()
    Object.assign(basis.value, { userFocus, protectedCreativeDecisions })
  })

  async function resetDialog(): Promise<void> {
    store.flushEditorContent()
    const { chapters, selectedChapterId, selectedProjectId } = store
    const size = clamp(chapters.length, 1, MAX_WINDOW)
    const open = chapters.findIndex(({ id }) => id === selectedChapterId)
    type.value = 'light'
    chosenScope.value = 'chapter'
    windowSize.value = size
    windowStartId.value = chapters[clamp(open, 0, chapters.length - size)]?.id ?? ''
    resetFromProject()
    baselineText.value = '正在读取本机最近一次深度审阅…'
    line.value = await readReviewLine(store.appSettings.model)
    baselineText.value = await readLatestDeepReport(selectedProjectId).then(
      describeBaseline,
      (error) => `基线读取失败：${errorMessage(error)}。轻量审阅仍可使用当前项目资料运行。`,
    )
  }

  function buildConfiguration(): ChapterReviewConfiguration {
    const isEdited = PEOPLE_AND_RULES.some((list) => !isSameValue(basis.value?.[list], original.value?.[list]))
    const confirmed: ShortDramaReviewContextSnapshot = { ...copyOf(basis.value!), createdAt: nowIso(), isEdited }
    const { projectOverview } = confirmed
    // As it was gathered, it repeats documents that the author may have corrected or left out.
    if (projectOverview.storyOverview === original.value?.projectOverview.storyOverview)
      projectOverview.storyOverview = ''
    return {
      scope: scope.value,
      mode: type.value === 'deep' ? 'deep' : 'standard',
      chapterIds: selectedChapters.value.map(({ id }) => id),
      specialty: type.value === 'dialogue-doctor' ? type.value : undefined,
      contextSnapshot: confirmed,
    }
  }

  return {
    type,
    scope,
    windowSize,
    windowStartId,
    basis,
    baselineText,
    selectedChapters,
    writtenCount,
    cost,
    isBasisEdited,
    plan: computed(() => describePlan(type.value, scope.value, writtenCount.value, store.appSettings.model)),
    resetFromProject,
    resetDialog,
    buildConfiguration,
  }
}

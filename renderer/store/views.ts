import { chapterKey } from '@shared/chapters/chapter-key'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import type { OutlineVolume } from '@shared/outline/types'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { computed } from 'vue'
import type { StoreCore } from './core'
import { lastOpenChapter } from './core/open-chapters'

/** What pages read of the open project and chapter. */
export function createViews({ state, workspaces, ledger, bodies }: StoreCore) {
  const currentProject = computed(() => workspaces.findProject(state.selectedProjectId.value))
  const currentWorkspace = computed(() => workspaces.getProjectWorkspace(state.selectedProjectId.value))
  const field = <Name extends keyof ProjectWorkspace>(name: Name) => computed(() => currentWorkspace.value[name])

  const outlineVolumes = field('outlineVolumes')
  const chapterParallelDocuments = field('chapterParallelDocuments')
  const selectedChapter = computed(() =>
    workspaces.findChapter(state.selectedProjectId.value, state.selectedChapterId.value),
  )
  const selectedChapterParallelDocument = computed(() => {
    const shown = state.activeChapterDocumentSelection.value
    if (shown.type === 'main' || shown.chapterId !== state.selectedChapterId.value) return undefined
    return chapterParallelDocuments.value.find(({ id }) => id === shown.documentId)
  })

  /** Where its author is in a book. The page shows the first chapter until he opens one, as after an import. */
  function findAuthorChapter(projectId = state.selectedProjectId.value): ChapterRecord | undefined {
    const { chapters } = workspaces.getProjectWorkspace(projectId)
    const open = workspaces.findChapter(projectId, state.selectedChapterId.value)
    const opened = workspaces.findChapter(projectId, lastOpenChapter(projectId))
    if (open && (opened || open !== chapters[0])) return open
    const last = chaptersOfBook(chapters).findLast((chapter) => ledger.wordCount(projectId, chapter) > 0)
    return opened ?? last ?? chapters[0]
  }

  function findAuthorVolume(): OutlineVolume | undefined {
    const chapter = findAuthorChapter()
    return outlineVolumes.value.find(({ id }) => id === chapter?.volumeId)
  }

  return {
    findAuthorChapter,
    authorChapterId: (projectId?: string) => findAuthorChapter(projectId)?.id ?? '',
    findAuthorVolume,
    currentProject,
    currentWorkspace,
    chapters: field('chapters'),
    chapterVersions: field('chapterVersions'),
    chapterParallelDocuments,
    characters: field('characters'),
    organizations: field('organizations'),
    characterRelationships: field('characterRelationships'),
    organizationMemberships: field('organizationMemberships'),
    sceneFamilies: field('sceneFamilies'),
    sceneLocations: field('sceneLocations'),
    propItems: field('propItems'),
    worldviewEntries: field('worldviewEntries'),
    inspirationEntries: field('inspirationEntries'),
    outlineVolumes,
    outlineItems: field('outlineItems'),
    workflowDocuments: field('workflowDocuments'),
    plotThreads: field('plotThreads'),
    fusionWorkspace: field('fusionWorkspace'),
    visualStyleProfile: field('visualStyleProfile'),
    characterUnifiedPrefix: field('characterUnifiedPrefix'),
    sceneUnifiedPrefix: field('sceneUnifiedPrefix'),
    propUnifiedPrefix: field('propUnifiedPrefix'),
    sceneGraphAutoModeEnabled: field('sceneGraphAutoModeEnabled'),
    messages: field('messages'),
    aiRuns: field('aiRuns'),
    selectedChapter,
    selectedChapterVolume: computed(() =>
      outlineVolumes.value.find(({ id }) => id === selectedChapter.value?.volumeId),
    ),
    selectedChapterParallelDocument,
    /** Deleted by somebody else a moment ago. Another document is about to be shown. */
    isOpenDocumentGone: computed(() => {
      const { type, chapterId } = state.activeChapterDocumentSelection.value
      const isBeside = type === 'parallel' && chapterId === state.selectedChapterId.value
      return !selectedChapter.value || (isBeside && !selectedChapterParallelDocument.value)
    }),
    activeChapterDocument: computed(() => selectedChapterParallelDocument.value ?? selectedChapter.value),
    /** All text of the open chapter, if its author has removed it. Storage keeps it until there is new, and isn't observed. */
    removedBody() {
      const [projectId, chapter] = [state.selectedProjectId.value, selectedChapter.value]
      const key = chapterKey(projectId, chapter?.id ?? '')
      const isEmptied = chapter && !ledger.cold.has(key) && bodies.stored.wouldErase(projectId, chapter)
      return isEmptied ? (ledger.storedContents.get(key) ?? '') : undefined
    },
    needsOpeningSupplement: computed(() => {
      const { characters, worldviewEntries, outlineItems } = currentWorkspace.value
      return !!currentProject.value && characters.length + worldviewEntries.length + outlineItems.length === 0
    }),
  }
}

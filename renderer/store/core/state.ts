import type { KnowledgeDocument, ReferenceWork } from '@shared/knowledge/types'
import type { CoverWorkbenchHistoryItem, ProjectRecord } from '@shared/projects/types'
import { normalizeAppSettings } from '@shared/settings/normalize'
import { frozenInTests } from '@shared/values'
import { DEFAULT_THEME } from '@shared/workspace/envelope'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { shallowRef, watch } from 'vue'
import type {
  ActivePanel,
  AppView,
  AssistantFocusTarget,
  ChapterDocumentSelection,
  ChapterInsertionRequest,
  ChapterTextSelection,
  WorkbenchPanel,
} from '../places'

export type StoreState = ReturnType<typeof createStoreState>

function recordsRef<T>(initial: T) {
  const records = shallowRef(initial)
  watch(records, frozenInTests, { flush: 'sync', immediate: true })
  return records
}

/** All of it is shallow: lists and records are replaced, never changed in place. */
export function createStoreState() {
  return {
    theme: shallowRef(DEFAULT_THEME),
    projects: recordsRef<ProjectRecord[]>([]),
    selectedProjectId: shallowRef(''),
    projectWorkspaces: recordsRef<Record<string, ProjectWorkspace>>({}),
    knowledgeDocuments: recordsRef<KnowledgeDocument[]>([]),
    referenceWorks: recordsRef<ReferenceWork[]>([]),
    appSettings: recordsRef(normalizeAppSettings(undefined)),
    coverWorkbenchHistory: recordsRef<CoverWorkbenchHistoryItem[]>([]),
    cloudSyncGeneration: shallowRef(0),
    /** The last patch of the host that this state holds. */
    patchSerial: shallowRef(0),

    /** The first load has ended, well or not. */
    hasHydrated: shallowRef(false),
    /** A load has succeeded. Until then nothing is sent to the host. */
    hasLoadedWorkspace: shallowRef(false),
    /** Rises when the state of an account is dropped; work that began before ends without effect. */
    webWorkspaceEpoch: shallowRef(0),

    currentView: shallowRef<AppView>('projects'),
    activePanel: shallowRef<ActivePanel>('overview'),
    lastWorkbenchPanel: shallowRef<WorkbenchPanel>('overview'),
    selectedChapterId: shallowRef(''),
    activeChapterDocumentSelection: shallowRef<ChapterDocumentSelection>({ type: 'main', chapterId: '' }),
    activeWorkflowVolumeId: shallowRef(''),
    /** A text of the plan that the author has just saved. Without `before`, he has saved it as it was. */
    savedPlanText: shallowRef<{ id: string; before?: string; isPlot?: boolean }>({ id: '' }),
    /** What the author says of his change in the form that he has open. Nothing where it doesn't ask. */
    isPlotChange: shallowRef<boolean>(),
    pendingChapterInsertion: shallowRef<ChapterInsertionRequest | null>(null),
    currentChapterSelection: shallowRef<ChapterTextSelection | null>(null),
    assistantFocusTarget: shallowRef<AssistantFocusTarget | null>(null),
    adaptationReferenceWorkId: shallowRef(''),
    adaptationDeconstructionOpenMode: shallowRef<'new' | 'latest'>('latest'),
  }
}

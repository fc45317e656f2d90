import { useAppStore } from '@renderer/store'
import {
  findSyncOverview,
  sharedCloudSyncOverview,
  sharedSyncingProjectId,
  sharedSyncingProjectIds,
} from '@renderer/store/cloud-projects'
import { sharedCloudSession } from '@renderer/store/cloud-session'
import { isOfLeftTeam, type WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import { useMessage } from 'naive-ui'
import { computed, onScopeDispose, type Ref, reactive, ref } from 'vue'
import { type CloudAction, resolveCloudProjectSyncPresentation } from './presentation'
import { useCloudProjects } from './use-cloud-projects'
import { useSyncOverview } from './use-sync-overview'

function useOnline(): Readonly<Ref<boolean>> {
  const isOnline = ref(navigator.onLine)
  const listening = new AbortController()
  const read = () => (isOnline.value = navigator.onLine)
  for (const event of ['online', 'offline']) window.addEventListener(event, read, listening)
  onScopeDispose(() => listening.abort())
  return isOnline
}

type CloudDialog = 'details' | 'conflicts' | 'histories' | 'logs' | 'media' | 'recycleBin'

export type TeamCloud = ReturnType<typeof useTeamCloud>

/** The team cloud as the home page shows it: badges, dialogs, and what their buttons do. */
export function useTeamCloud(openSettings: () => void) {
  const store = useAppStore()
  const message = useMessage()
  const isOnline = useOnline()
  const projects = useCloudProjects(openSettings)
  const { loadCloudSyncOverview } = useSyncOverview()
  /** Those that were opened once, each with its work. */
  const dialogs = reactive<Partial<Record<CloudDialog, { show: boolean; projectId: string }>>>({})

  const projectSyncPresentation = (entry: WorkspaceCloudSyncProject) =>
    resolveCloudProjectSyncPresentation(entry, {
      syncing:
        sharedSyncingProjectId.value === entry.localProjectId ||
        sharedSyncingProjectIds.value.includes(entry.localProjectId),
      online: isOnline.value,
      activeTeamId: sharedCloudSession.value?.activeTeamId ?? undefined,
      isLeft: isOfLeftTeam(entry, sharedCloudSession.value),
    })

  const badges = computed(
    () =>
      new Map(
        sharedCloudSyncOverview.value?.projects.map((entry) => [entry.localProjectId, projectSyncPresentation(entry)]),
      ),
  )

  const show = (dialog: CloudDialog, projectId = '') => (dialogs[dialog] = { show: true, projectId })
  const titleOf = (projectId: string) =>
    store.projects.find(({ id }) => id === projectId)?.title || findSyncOverview(projectId)?.title || '当前作品'

  async function openProjectCloudHistories(projectId: string): Promise<void> {
    if (!sharedCloudSyncOverview.value) await loadCloudSyncOverview({ silent: true, pullRemote: false })
    const entry = findSyncOverview(projectId)
    if (!entry?.cloudProjectId) message.warning('该作品尚未绑定团队云端')
    else if (entry.ownerType !== 'team') message.warning('历史版本恢复目前只对团队云作品开放')
    else show('histories', projectId)
  }

  function openDialog(dialog: CloudDialog, projectId?: string): void {
    if (dialog === 'histories' && projectId) void openProjectCloudHistories(projectId)
    else show(dialog, projectId)
  }

  /** What the main button of the details does. Some of it takes their place. */
  function handleCloudDetailsPrimaryAction(action: CloudAction, projectId: string): void {
    const instead: Partial<Record<CloudAction, () => void>> = {
      'join-team-cloud': () => void projects.syncProjectToCloud(projectId),
      'switch-team': openSettings,
      'open-recycle-bin': () => show('recycleBin'),
      'resolve-conflicts': () => show('conflicts', projectId),
    }
    if (instead[action] && dialogs.details) dialogs.details.show = false
    if (action === 'resume-team-sync') void projects.toggleProjectLocalOnly(projectId, false)
    else if (action === 'retry-background-sync') void projects.retryProjectBackgroundSync(projectId)
    else instead[action]?.()
  }

  return { ...projects, badges, dialogs, titleOf, openDialog, loadCloudSyncOverview, handleCloudDetailsPrimaryAction }
}

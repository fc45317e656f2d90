import type { WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'

export type CloudTone = 'local' | 'pending' | 'archived' | 'syncing' | 'error' | 'synced'

export type CloudAction =
  | 'join-team-cloud'
  | 'resume-team-sync'
  | 'switch-team'
  | 'open-recycle-bin'
  | 'retry-background-sync'
  | 'resolve-conflicts'
  | 'open-details'

/** How a project's synchronization reads to its author, and what the author can do about it. */
export interface CloudProjectSyncPresentation {
  label: string
  tone: CloudTone
  detail: string
  action: CloudAction
}

export interface SyncPresentationContext {
  /** A sync of the project is running at this moment. */
  syncing?: boolean
  /** Only false counts as offline. */
  online?: boolean
  activeTeamId?: string
  /** Of a team to which the account does not belong any more. */
  isLeft?: boolean
}

export function resolveCloudProjectSyncPresentation(
  entry: WorkspaceCloudSyncProject,
  { syncing, online, activeTeamId, isLeft }: SyncPresentationContext = {},
): CloudProjectSyncPresentation {
  const state = entry.backgroundSyncState
  const isTeam = entry.ownerType === 'team'
  const shown = (label: string, tone: CloudTone, detail: string, action: CloudAction = 'open-details') => ({
    label,
    tone,
    detail,
    action,
  })

  if (state === 'unknown') {
    return shown(
      '云端没有这个项目',
      'local',
      '当前的云不认识它，例如换了电脑。本机内容完整，可以重新加入团队云',
      'join-team-cloud',
    )
  }
  if (!entry.cloudProjectId) return shown('仅本机', 'local', '这个项目尚未加入团队云', 'join-team-cloud')
  if (isLeft || entry.syncMode === 'local-only') {
    if (isLeft) return shown('仅本机工作', 'local', '你已不在它所属的团队，不再同步；本机内容完整，可以继续写')
    const detail = '已暂停团队同步，本机修改不会上传或被云端覆盖'
    return shown('仅本机工作', 'local', detail, 'resume-team-sync')
  }
  if (isTeam && (!activeTeamId || activeTeamId !== entry.ownerId)) {
    return shown('同步已暂停', 'pending', '请切换到这个项目所属的团队', 'switch-team')
  }
  if (state === 'archived' || entry.status === 'archived') {
    return shown('云项目在回收站', 'archived', '本机副本已保留；恢复团队云项目后会继续同步', 'open-recycle-bin')
  }
  // The host settles what it can. What is still open waits for the author, however often the sync runs.
  if (entry.conflictCount > 0) {
    const detail = `${entry.conflictCount} 处内容在本机和云端都改过，等你决定以哪一份为准；在此之前本机草稿会保留`
    return shown('有内容差异', 'pending', detail, 'resolve-conflicts')
  }
  if (state === 'conflict') {
    return shown('正在自动同步', 'syncing', '正在采用团队云最新资料；本机正文草稿会继续保留')
  }
  if (state === 'error' || entry.lastError) {
    const detail = entry.lastError || '后台同步暂时失败，本机内容仍然安全'
    return shown('同步失败', 'error', detail, 'retry-background-sync')
  }
  if (syncing) return shown('同步中', 'syncing', '正在自动读取和保存团队云变更')
  if (entry.pendingAutomaticEntities > 0 || state === 'pending') {
    return online === false
      ? shown('等待联网', 'pending', '修改已保存在本机，联网后会自动同步')
      : shown('等待后台同步', 'pending', '普通项目资料已保存在本机，后台恢复后会自动同步')
  }
  return shown(isTeam ? '团队云正常' : '已同步', 'synced', '本机与云端自动同步正常')
}

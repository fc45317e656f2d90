import type { WorkspaceCloudSyncProject } from '@shared/cloud/project-sync'
import type { ProjectRecord } from '@shared/projects/types'
import type { DropdownOption } from 'naive-ui'
import { type Component, h } from 'vue'

export type ProjectAction = 'open' | 'edit' | 'sync-import-local' | 'sync-details' | 'delete'

/** An entry of the home page's head. */
export interface HomeTool {
  icon: Component
  label: string
  /** What is new there; shown as a dot. */
  news?: string
  open(): void
}

/** Newest first; works without a readable time keep their order at the end. */
export function byLastEdit(projects: readonly ProjectRecord[]): ProjectRecord[] {
  const editedAt = ({ lastEdited }: ProjectRecord) => Date.parse(lastEdited) || 0
  return projects.toSorted((a, b) => editedAt(b) - editedAt(a))
}

/** A work joins the team cloud once; from then on there are details of its synchronization. */
export function projectMenuOptionsFor(sync: WorkspaceCloudSyncProject | undefined): DropdownOption[] {
  const details = sync?.syncMode === 'local-only' ? '本机工作详情' : '团队云详情'
  return [
    { key: 'open', label: '打开项目' },
    { key: 'edit', label: '编辑项目信息' },
    sync?.cloudProjectId ? { key: 'sync-details', label: details } : { key: 'sync-import-local', label: '加入团队云' },
    { key: 'divider', type: 'divider' },
    { key: 'delete', label: () => h('span', { style: { color: 'var(--vane-danger)' } }, '删除项目') },
  ]
}

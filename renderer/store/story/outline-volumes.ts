import type { OutlineVolume } from '@shared/outline/types'
import { createOutlineVolume as buildVolume } from '@shared/outline/volumes'
import { normalizeVolumeWordTarget } from '@shared/outline/word-targets'
import { withoutVolume } from '@shared/outline/workflow-documents'
import { fitVolume } from '@shared/workspace/normalize'
import type { StoreCore } from '../core'
import { resolveVolumeId, updateById } from '../core/lists'
import { optionalText, type UpdateOptions } from './fields'

type OutlineVolumeFields = Partial<Pick<OutlineVolume, 'title' | 'wordTarget' | 'summary' | 'rewrittenAt'>>

export type OutlineVolumes = ReturnType<typeof createOutlineVolumes>

export function createOutlineVolumes({ state, workspaces, persistence, changeProject }: StoreCore) {
  const { selectedProjectId, activeWorkflowVolumeId } = state

  /** Answers the new volume's id, or the empty text when the project is gone. */
  function createOutlineVolume(fields: OutlineVolumeFields = {}, projectId = selectedProjectId.value): string {
    const kind = workspaces.getProjectKind(projectId)
    const { outlineVolumes } = workspaces.getProjectWorkspace(projectId)
    const volume = buildVolume({
      title: fields.title?.trim() || `${kind === 'novel' ? '分卷' : '分集组'} ${outlineVolumes.length + 1}`,
      wordTarget: normalizeVolumeWordTarget(fields.wordTarget, kind),
      summary: fields.summary?.trim() || undefined,
    })
    const added = changeProject(projectId, (held) => ({
      ...held,
      outlineVolumes: [...held.outlineVolumes, fitVolume(volume, held.outlineVolumes.length, kind)],
    }))
    return added ? volume.id : ''
  }

  function updateOutlineVolume(volumeId: string, fields: OutlineVolumeFields, options: UpdateOptions = {}): void {
    const { projectId = selectedProjectId.value, fromForm } = options
    const kind = workspaces.getProjectKind(projectId)
    const changed = (volume: OutlineVolume) => ({
      ...volume,
      title: fields.title?.trim() || volume.title,
      summary: optionalText(fields.summary, volume.summary, fromForm),
      wordTarget: fields.wordTarget ?? volume.wordTarget,
      rewrittenAt: fields.rewrittenAt ? { ...volume.rewrittenAt, ...fields.rewrittenAt } : volume.rewrittenAt,
    })
    changeProject(projectId, (held) => {
      const position = held.outlineVolumes.findIndex(({ id }) => id === volumeId)
      const update = (volume: OutlineVolume) => fitVolume(changed(volume), position, kind)
      return { ...held, outlineVolumes: updateById(held.outlineVolumes, volumeId, update) }
    })
  }

  /** Only a volume without items and chapters, and never the last one. */
  function canDeleteOutlineVolume(volumeId: string): boolean {
    const { outlineVolumes, outlineItems, chapters } = workspaces.getProjectWorkspace(selectedProjectId.value)
    const isUsed = [outlineItems, chapters].some((list) => list.some((entry) => entry.volumeId === volumeId))
    return !isUsed && outlineVolumes.length > 1 && outlineVolumes.some(({ id }) => id === volumeId)
  }

  function deleteOutlineVolume(volumeId: string): boolean {
    if (!canDeleteOutlineVolume(volumeId)) return false
    const projectId = selectedProjectId.value
    const outlineVolumes = withoutVolume(workspaces.getProjectWorkspace(projectId).outlineVolumes, volumeId)
    persistence.queueExplicitCloudDelete(projectId, 'outline_volume', volumeId)
    if (activeWorkflowVolumeId.value === volumeId) activeWorkflowVolumeId.value = resolveVolumeId(outlineVolumes)
    return changeProject(projectId, (held) => ({ ...held, outlineVolumes }))
  }

  return { createOutlineVolume, updateOutlineVolume, canDeleteOutlineVolume, deleteOutlineVolume }
}

import { rememberingDeletions, withDeletions } from '@shared/extraction/deletions'
import { rememberingFormerName } from '@shared/opening/known-material'
import { nowIso, trimmedList, uniqueId } from '@shared/values'
import type { PlotThread } from '@shared/workspace/types'
import type { StoreCore } from '../core'
import { removeById, updateById } from '../core/lists'

type PlotThreadFields = Partial<Omit<PlotThread, 'id'>>

function updatedThread(thread: PlotThread, fields: PlotThreadFields): PlotThread {
  const { closedInChapterId, ...merged } = { ...thread, ...fields }
  const status = fields.status ?? thread.status
  return rememberingFormerName('plotThreads', thread, {
    ...merged,
    status,
    ...(status === 'resolved' && closedInChapterId && { closedInChapterId }),
    title: fields.title?.trim() || thread.title,
    description: fields.description?.trim() ?? thread.description,
    openedInChapterId: fields.openedInChapterId ?? thread.openedInChapterId,
    tags: fields.tags ? trimmedList(fields.tags) : thread.tags,
    updatedAt: nowIso(),
  })
}

export function createPlotThreads({ state, persistence, changeProject }: StoreCore) {
  const { selectedProjectId } = state

  function change(projectId: string, update: (threads: PlotThread[]) => PlotThread[]): void {
    changeProject(projectId, (held) => rememberingDeletions(held, { ...held, plotThreads: update(held.plotThreads) }))
  }

  function createPlotThread(fields: PlotThreadFields = {}, projectId = selectedProjectId.value): void {
    const now = nowIso()
    const thread: PlotThread = {
      id: uniqueId('thread'),
      title: fields.title?.trim() || '未命名线索',
      description: fields.description?.trim() ?? '',
      openedInChapterId: fields.openedInChapterId ?? '',
      status: 'open',
      tags: trimmedList(fields.tags),
      createdAt: now,
      updatedAt: now,
    }
    change(projectId, (threads) => [...threads, thread])
  }

  function updatePlotThread(threadId: string, fields: PlotThreadFields, projectId = selectedProjectId.value): void {
    change(projectId, (threads) => updateById(threads, threadId, (thread) => updatedThread(thread, fields)))
  }

  function deletePlotThread(threadId: string): void {
    persistence.queueExplicitCloudDelete(selectedProjectId.value, 'plot_thread', threadId)
    change(selectedProjectId.value, (threads) => removeById(threads, threadId))
  }

  /** What the author doesn't want to follow is no news when it is found again. */
  function declinePlotThreads(titles: readonly string[], projectId: string): void {
    const declined = titles.map((name) => ({ name }))
    changeProject(projectId, (held) => withDeletions(held, 'plotThreads', declined))
  }

  return { createPlotThread, updatePlotThread, deletePlotThread, declinePlotThreads }
}

import { asRecord } from '@shared/values'
import type { ArchiveMigrationSpace, ArchiveMigrationTask } from '@shared/web-edition/archive-migration'
import type { WebContext } from '../core/context'
import type { Fence } from '../core/session-scope'

const PATH = '/api/vq-web/archive-migrations'

export const spaceChanged = () => new Error('当前空间或登录已变化，请重新打开导入窗口并确认空间。')

/** The forms of the answers, which only those who bring an archive need. */
export const forms = () => import('@shared/web-edition/archive-migration-protocol')

export type ArchiveSpaces = ReturnType<typeof createArchiveSpaces>

/** The spaces that pages hold, each bound to the account that has listed it. */
export function createArchiveSpaces({ request, captureFence, isFenceValid }: WebContext) {
  const fences = new WeakMap<ArchiveMigrationSpace, Fence>()

  const isCurrent = (fence?: Fence): fence is Fence => fence !== undefined && isFenceValid(fence)

  function assertCurrent(fence?: Fence): Fence {
    if (!isCurrent(fence)) throw spaceChanged()
    return fence
  }

  /** Bills nobody. */
  async function send(fence: Fence, change?: object): Promise<unknown> {
    assertCurrent(fence)
    const answer = await request(PATH, change ? 'POST' : 'GET', change, null, fence)
    assertCurrent(fence)
    const { success, result } = asRecord(answer.data)
    if (answer.ok && success === true) return result
    // Without an answer there is only the browser's own sentence, which is in English.
    const told = !answer.ok && answer.status > 0 ? answer.error.message : ''
    throw new Error(told || '云端归档请求失败，请刷新任务后重试。')
  }

  async function list(fence: Fence): Promise<ArchiveMigrationSpace> {
    const { archiveMigrationSpaceSchema } = await forms()
    const space = archiveMigrationSpaceSchema.safeParse(await send(fence)).data
    if (!space) throw new Error('无法核对当前空间和归档任务。')
    fences.set(space, fence)
    return space
  }

  /** The same space as it is now: nothing is done on what a page remembers of it. */
  async function refresh(held: ArchiveMigrationSpace) {
    const fence = assertCurrent(fences.get(held))
    const space = await list(fence)
    if (space.tenantId !== held.tenantId || space.ownerType !== held.ownerType) throw spaceChanged()
    return { space, fence }
  }

  return {
    send,
    refresh,
    assertCurrent,
    listArchiveMigrations: async (space?: ArchiveMigrationSpace) =>
      space ? (await refresh(space)).space : list(captureFence()),
    isArchiveMigrationSpaceCurrent: (space: ArchiveMigrationSpace) => isCurrent(fences.get(space)),
    /** Sends a step of a migration, and answers its task. */
    async sendStep(
      fence: Fence,
      phase: ArchiveMigrationTask['phase'],
      step: { uploadId: string; [field: string]: unknown },
    ): Promise<ArchiveMigrationTask> {
      const { archiveMigrationTaskSchema } = await forms()
      const task = archiveMigrationTaskSchema.safeParse(await send(fence, { action: phase, ...step })).data
      if (task?.uploadId !== step.uploadId || task.phase !== phase) throw new Error('无法核对操作结果，请刷新任务。')
      return task
    },
  }
}

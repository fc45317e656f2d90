import { ASSET_TASK_RUNNING } from '@shared/assets/kinds'

export interface OpenOrder {
  projectId: string
  /** As the author is told of it: “林晚”的图片. */
  name: string
}

/**
 * What was paid for and comes only to whoever waits for it. Its subject joins `refuseDeletion` to the steps of the
 * workspace, and `refuseClosing` to those of the lifecycle, as `flush`.
 */
export function createOpenOrders() {
  const open = new Set<OpenOrder>()
  return {
    async awaiting<T>(order: OpenOrder, work: () => Promise<T>): Promise<T> {
      open.add(order)
      try {
        return await work()
      } finally {
        open.delete(order)
      }
    },
    refuseDeletion({ projectId }: Pick<OpenOrder, 'projectId'>): void {
      if ([...open].some((order) => order.projectId === projectId)) throw new Error(ASSET_TASK_RUNNING)
    },
    refuseClosing(): void {
      const names = [...new Set([...open].map(({ name }) => name))].join('、')
      if (names) throw new Error(`${names}正在生成，现在关闭就收不到了，费用不退。`)
    },
  }
}

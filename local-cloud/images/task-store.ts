import { createFileStore } from '../file-store'
import type { StateStore } from '../state'
import type { ImageTask } from './task'

/** Of each work. The studio keeps every picture that it has collected, so old ones need not stay here. */
const KEPT_TASKS = 50

export type ImageTaskStore = ReturnType<typeof createImageTaskStore>

/** Tasks stand in the cloud's state and their pictures in files beside it, or in memory without a directory. */
export function createImageTaskStore(store: StateStore, dataDir?: string) {
  const tasks = (store.state.imageTasks ??= [])
  const pictures = createFileStore(dataDir, 'images')
  const nameOf = ({ id }: ImageTask, index: number) => `${id}-${index}`
  const ofAccount = (accountId: string) => tasks.filter((task) => task.accountId === accountId)

  async function forget(task: ImageTask): Promise<void> {
    for (const { index } of task.result?.outputs ?? []) await pictures.remove(nameOf(task, index))
  }

  return {
    ofAccount,
    unfinished: () => tasks.filter(({ status }) => status === 'processing'),
    save: store.save,
    nextSequence: () => Math.max(Date.now(), ...tasks.map(({ sequence = 0 }) => sequence + 1)),

    async add(task: ImageTask): Promise<void> {
      tasks.push(task)
      const ofWork = ofAccount(task.accountId).filter(({ projectId }) => projectId === task.projectId)
      const ended = ofWork.filter(({ status }) => status !== 'processing')
      const oldest = ended.slice(0, -KEPT_TASKS)
      for (const old of oldest) tasks.splice(tasks.indexOf(old), 1)
      await Promise.all(oldest.map(forget))
      await store.save()
    },

    writePicture: (task: ImageTask, index: number, bytes: Buffer, signal: AbortSignal) =>
      pictures.writePaid(nameOf(task, index), bytes, signal),
    readPicture: (task: ImageTask, index: number) => pictures.read(nameOf(task, index)),
  }
}

import { stat } from 'node:fs/promises'
import { readInTime } from '@main/transfer/import-channels'
import type { ReferenceSourceText } from '@main/transfer/reference-source'
import { newTransferWorker } from '@main/transfer/start'
import type { TransferWorker } from '@main/transfer/types'

export interface SourceReader {
  /** Reads and analyses a file in a worker that serves no other file meanwhile: a damaged book ends only its own. */
  read(filePath: string, isOutline?: boolean): Promise<ReferenceSourceText>
  /** Frees the memory of the workers that are not reading. They come back when they are needed. */
  rest(): Promise<void>
  /** Ends all reading for good. */
  stop(): Promise<void>
}

export function createSourceReader(): SourceReader {
  const workers: TransferWorker[] = []
  const idle: TransferWorker[] = []
  let isStopped = false

  function takeWorker(): TransferWorker {
    const free = idle.pop()
    if (free) return free
    const worker = newTransferWorker()
    workers.push(worker)
    return worker
  }

  const endAll = async (ending: readonly TransferWorker[]) => {
    await Promise.all(ending.map((worker) => worker.stop()))
  }

  return {
    async read(filePath, isOutline) {
      const { size } = await stat(filePath)
      if (isStopped) throw new Error('应用正在退出，导入已中止')
      const worker = takeWorker()
      try {
        return await readInTime(worker, size, worker.call('readReferenceSource', filePath, isOutline))
      } finally {
        idle.push(worker)
      }
    },
    rest: () => endAll(idle),
    stop() {
      isStopped = true
      return endAll(workers)
    },
  }
}

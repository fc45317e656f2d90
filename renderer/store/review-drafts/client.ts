import type { ReviewAnswer, ReviewReply, ReviewRequest } from './messages'

interface Waiting {
  resolve(answer: ReviewAnswer): void
  reject(error: Error): void
}

/** The worker starts with the first request, and anew with the first after it has failed. */
export function createReviewStorageClient() {
  const waiting = new Map<number, Waiting>()
  let worker: Worker | undefined
  let lastId = 0

  function fail(text: string): void {
    worker?.terminate()
    worker = undefined
    for (const { reject } of waiting.values()) reject(new Error(text))
    waiting.clear()
  }

  function start(): Worker {
    const started = new Worker(new URL('./assetExtractionReview.worker.ts', import.meta.url), { type: 'module' })
    started.onmessage = ({ data: reply }: MessageEvent<ReviewReply>) => {
      const request = waiting.get(reply.id)
      waiting.delete(reply.id)
      if (reply.success) request?.resolve(reply)
      else request?.reject(new Error(reply.error || '候选审核草稿保存失败'))
    }
    started.onerror = ({ message }) => fail(message || '候选审核存储 Worker 不可用')
    started.onmessageerror = () => fail('候选审核存储响应无法读取')
    return started
  }

  return (request: ReviewRequest): Promise<ReviewAnswer> =>
    new Promise((resolve, reject) => {
      const id = ++lastId
      worker ??= start()
      worker.postMessage({ ...snapshotAssetExtractionReviewValue(request), id })
      waiting.set(id, { resolve, reject })
    })
}

/** A reactive proxy anywhere inside would make the message fail. */
const snapshotAssetExtractionReviewValue = (value: object): object => JSON.parse(JSON.stringify(value))

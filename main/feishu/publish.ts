import { randomUUID } from 'node:crypto'
import { discardBody } from '@main/cloud/answers'
import { withTimeoutSignal } from '@main/support/timeout-signal'
import { retry } from '@shared/async/retry'
import { delay } from '@shared/async/waits'
import { secureServiceUrl } from '@shared/cloud/service-url'
import { type FeishuPublishingBinding, type FeishuPublishJob, hasFeishuJobEnded } from '@shared/feishu/types'
import { asRecord, scalarText, trimmedText } from '@shared/values'
import type { FeishuBridge } from './bridge'
import type { FeishuPublishAsset, PreparedSnapshot } from './snapshot'

const PUBLISH_POLL_INTERVAL_MS = 2000
const PUBLISH_POLL_TIMEOUT_MS = 10 * 60_000
/** The job goes on in the cloud while a connection or a gateway is down for a moment. */
const PUBLISH_POLL_RETRIES = 5
const UPLOAD_TIMEOUT_MS = 5 * 60_000

interface PublishRun {
  bridge: FeishuBridge
  signal: AbortSignal
  onJob(job: FeishuPublishJob): void
  pollIntervalMs?: number
}

async function signAndUploadAsset(
  { bridge, signal }: PublishRun,
  jobId: string,
  asset: FeishuPublishAsset,
  bytes: Buffer,
) {
  const signed = await bridge.signUpload(jobId, asset)
  if (signed.alreadyUploaded === true) return
  const url = trimmedText(signed.uploadUrl)
  // Only a test: the address is used as it came, since its query is its signature.
  secureServiceUrl(url, '飞书素材上传')
  const headers = new Headers(
    Object.entries(asRecord(signed.headers)).map(([name, value]) => [name, scalarText(value)]),
  )
  headers.set('Content-Type', asset.mime)
  const method = trimmedText(signed.method) || 'PUT'
  const failure = `上传 ${asset.fileName} 失败`
  const upload = (signal: AbortSignal) =>
    fetch(url, { method, headers, body: bytes, redirect: 'manual', signal }).catch((cause) => {
      signal.throwIfAborted()
      throw new Error(`${failure}：网络连接中断`, { cause })
    })
  const response = await withTimeoutSignal(UPLOAD_TIMEOUT_MS, `${failure}：连接超时`, upload, signal)
  await discardBody(response)
  if (!response.ok) throw new Error(`${failure}：HTTP ${response.status}`)
}

/** Answers the job as it has ended. One that takes too long goes on in the cloud. */
export async function publishGraphAssetsToFeishu(
  binding: FeishuPublishingBinding,
  { snapshot, bytesByKey }: PreparedSnapshot,
  run: PublishRun,
): Promise<FeishuPublishJob> {
  const { bridge, signal, onJob, pollIntervalMs = PUBLISH_POLL_INTERVAL_MS } = run
  const created = await bridge.createJob({ ...snapshot, bindingId: binding.id, idempotencyKey: randomUUID() })
  onJob(created)
  for (const asset of snapshot.assets) {
    const bytes = bytesByKey.get(asset.assetKey)
    if (!bytes) throw new Error(`缺少待上传图片：${asset.assetKey}`)
    await signAndUploadAsset(run, created.id, asset, bytes)
  }
  let job = await bridge.commitJob(created.id)
  onJob(job)
  const pauses = Array<number>(PUBLISH_POLL_RETRIES).fill(pollIntervalMs)
  const deadline = Date.now() + PUBLISH_POLL_TIMEOUT_MS
  while (!hasFeishuJobEnded(job)) {
    if (Date.now() >= deadline) throw new Error('飞书发布任务等待超时，可稍后重新打开设置页查看任务状态。')
    await delay(pollIntervalMs, signal)
    job = await retry(() => bridge.readJob(created.id), { pauses, signal })
    onJob(job)
  }
  return job
}

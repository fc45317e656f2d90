import { abortable } from '@shared/async/waits'
import type { EpisodeAssetAuditReply, EpisodeAssetAuditRequest } from './audit-types'

/**
 * Audits in a worker of its own, which ends with its answer or with `signal`, so a late answer reaches nobody.
 * An error of the audit is a reply; the promise rejects when the worker cannot start or run.
 */
export function requestEpisodeAssetAudit(
  request: EpisodeAssetAuditRequest,
  signal?: AbortSignal,
): Promise<EpisodeAssetAuditReply> {
  let worker: Worker | undefined
  const reply = new Promise<EpisodeAssetAuditReply>((resolve, reject) => {
    const fail = () => reject(new Error('无法运行资产核对'))
    try {
      worker = new Worker(new URL('./episodeAssetAudit.worker.ts', import.meta.url), { type: 'module' })
      worker.onmessage = ({ data }: MessageEvent<EpisodeAssetAuditReply>) => resolve(data)
      worker.onerror = fail
      worker.onmessageerror = fail
      // Reactive records cannot be cloned.
      worker.postMessage(JSON.parse(JSON.stringify(request)))
    } catch (cause) {
      reject(new Error('无法启动资产核对', { cause }))
    }
  })
  return abortable(reply, signal).finally(() => worker?.terminate())
}

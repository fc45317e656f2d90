import { getErrorMessage } from '@shared/logging/error-message'
import { trimmedText } from '@shared/values'
import { writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import { MANAGED_SEEDANCE_OUTPUT_ROUTE } from '../paths'
import { recoverManagedSeedanceOutputFromPath, refreshManagedSeedanceOutputSource } from './outputs'

const READINESS = { succeeded: 'ready', failed: 'failed', pending: 'pending' }

/** Whether a finished video has reached this machine. */
export async function tellReadiness({ gateway, url, response }: GatewayExchange): Promise<void> {
  const path = trimmedText(url.searchParams.get('sourceUrl'))
  if (!MANAGED_SEEDANCE_OUTPUT_ROUTE.test(path)) {
    return writeJson(response, 400, { status: 'failed', error: '视频地址无效。' })
  }
  try {
    const known = gateway.memory.managedSeedanceOutputsByPath.get(path)
    const isRetry = known !== undefined && known.status !== 'pending' && url.searchParams.get('retry') === '1'
    const { status, progress } = isRetry
      ? await refreshManagedSeedanceOutputSource(gateway, known, true)
      : await recoverManagedSeedanceOutputFromPath(gateway, path, gateway.options.getGenerationTaskContext())
    writeJson(response, 200, {
      status: READINESS[status],
      phase: progress.phase,
      receivedBytes: progress.receivedBytes,
      ...(progress.totalBytes && { totalBytes: progress.totalBytes }),
      ...(status === 'failed' && { error: '视频已生成，但下载到本机失败，请重试接收。' }),
    })
  } catch (error) {
    gateway.options.onDiagnostic(`video readiness: ${getErrorMessage(error)}`)
    writeJson(response, 502, { status: 'failed', error: '暂时无法接收视频，请重试；无需重新生成。' })
  }
}

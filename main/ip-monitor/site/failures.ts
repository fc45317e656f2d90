import { errorMessage } from '@shared/values'

/** Why a request to the listing site failed. The texts cross threads, and the scan knows by them what to repeat. */
export const SITE_FAILURES = {
  rateLimited: '平台暂时限流，请稍后手动重试',
  unreachable: '连接红果失败，请检查网络及登录状态',
  timedOut: '请求超过 30 秒，请重试',
  canceled: '请求已取消，历史数据保持不变',
}

/** Not a failure of the site: somebody has stopped the work. */
export const SYNC_CANCELED = '同步已取消，历史数据保持不变'

export const SITE_NOT_CONFIGURED = '红果站点地址未配置，请参阅 README'

/** The site itself says that the same request may succeed later. */
export class TemporaryIpError extends Error {}

const PASSING = /限流|连接红果失败|超过 30 秒/

export function isPassingFailure(error: unknown): boolean {
  const message = errorMessage(error)
  return !message.includes('取消') && (error instanceof TemporaryIpError || PASSING.test(message))
}

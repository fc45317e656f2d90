import { REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { getErrorMessage } from '@shared/logging/error-message'
import { errorMessage } from '@shared/values'

export const CANCELED = { success: false, canceled: true } as const

/** Tells a failure apart from a closed dialog. */
export function failureOf(member: RequestMember) {
  return (error: unknown) =>
    ({ success: false, canceled: false, error: getErrorMessage(error, REQUEST_CHANNELS[member].fallback) }) as const
}

export function cannotWrite(error: unknown): never {
  throw new Error(`文件无法写入，请换一个位置或关闭正在使用它的程序：${errorMessage(error)}`)
}

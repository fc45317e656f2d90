import type { AiSettingsInput } from '@shared/ai/types'
import { REQUEST_CHANNELS, type RequestMember } from '@shared/channels'
import { getErrorMessage } from '@shared/logging/error-message'
import { isRecord } from '@shared/values'

/** A provider's error may echo a secret, so its message is redacted before a page sees it. */
export async function answer<Result>(member: RequestMember, produce: () => Promise<Result>) {
  try {
    return { success: true as const, result: await produce() }
  } catch (error) {
    return { success: false as const, error: getErrorMessage(error, REQUEST_CHANNELS[member].fallback) }
  }
}

export function requireSettings(settings: AiSettingsInput): AiSettingsInput {
  if (!isRecord(settings)) throw new Error('缺少 AI 设置。')
  return settings
}

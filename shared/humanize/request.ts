export const HUMANIZE_TYPES = ['novel', 'script', 'media'] as const
export type HumanizeType = (typeof HUMANIZE_TYPES)[number]

export const DEFAULT_HUMANIZE_LEVEL = 3
/** In code points. */
export const MAX_HUMANIZE_CHARACTERS = 10_000
export const HUMANIZE_FAILED = '云端去 AI 接口调用失败'

export interface HumanizeRequest {
  /** Plain text. */
  text: string
  type?: HumanizeType
  /** How deeply it is rewritten, from 1 to 5. */
  level?: number
  /** By which `cancelAiTask` ends it. */
  clientTaskId?: string
  /** The work that is billed. */
  projectId?: string
}

export interface HumanizeResult {
  text: string
  provider: string
}

export const exceedsHumanizeLimit = (text: string) => [...text].length > MAX_HUMANIZE_CHARACTERS

export const isHumanizeLevel = (level: number) => Number.isInteger(level) && level >= 1 && level <= 5

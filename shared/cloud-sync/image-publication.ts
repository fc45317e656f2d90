// How far the pictures of an entity have come on their way to the team.
import type { WorkspaceImageOperation } from '@shared/images/list-operations'
import type { ImageOwner } from '@shared/images/types'
import { errorMessage } from '@shared/values'

export type ImagePublicationIssueCode = 'pending' | 'publish-failed' | (typeof ISSUES)[number][0]

/** An entity has one only while its pictures have not reached the team. */
export interface WorkspaceImagePublicationStatus extends ImageOwner {
  state: 'pending' | 'error'
  issueCode: ImagePublicationIssueCode
  message: string
  retryable: boolean
  attemptCount: number
  updatedAt: string
  /** The user has to do something; until then a quiet mark is enough. */
  requiresAttention: boolean
  operation?: WorkspaceImageOperation
}

type Issue = Pick<WorkspaceImagePublicationStatus, 'issueCode' | 'retryable' | 'message'>

/** The first that fits decides. */
const ISSUES = [
  ['source-missing', /原始文件不在本机|本机没有原始文件|原图缺失/],
  ['protocol-incomplete', /协议不完整|无法确认团队图片协议/],
  ['lease-busy', /租约|正在发布这组图片|其他成员.*发布|lease[_\s-]?(?:busy|held|lost|expired)|fencing/i],
  ['conflict', /冲突|base.?revision|版本已变化|revision[_\s-]?(?:conflict|mismatch|stale)|\b409\b/i],
  ['metadata-missing', /资源元数据|asset[ _]metadata/i],
  ['upload-failed', /COS|上传|云资产/i],
] as const

export function classifyWorkspaceImagePublicationError(error: unknown): Issue {
  const message = errorMessage(error, '团队资产候选发布失败')
  const issueCode = ISSUES.find(([, pattern]) => pattern.test(message))?.[0] ?? 'publish-failed'
  return { issueCode, retryable: issueCode !== 'source-missing', message }
}

/** A failure that a retry can mend is shown once it has come back this often. */
const ATTENTION_ATTEMPTS = 3

export const workspaceImagePublicationRequiresAttention = ({
  state,
  retryable,
  attemptCount,
}: Pick<WorkspaceImagePublicationStatus, 'state' | 'retryable' | 'attemptCount'>): boolean =>
  state === 'error' && (!retryable || attemptCount >= ATTENTION_ATTEMPTS)

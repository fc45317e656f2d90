import { platformApi } from '@renderer/platform/api'
import type { ProjectRecord } from '@shared/projects/types'
import { unitWordsOf } from '@shared/projects/unit-words'

/** What only this machine has of a team's work, as "1 章正文和 2 项资料". Says nothing where the host cannot tell. */
export async function describeUnshared({ id, projectKind }: ProjectRecord): Promise<string> {
  const answer = await platformApi.readUnsharedWork({ projectId: id }).catch(() => undefined)
  if (!answer?.success) return ''
  const { chapters, others } = answer.result
  const parts = [
    chapters > 0 && `${chapters} ${unitWordsOf(projectKind).counter}正文`,
    others > 0 && `${others} 项资料`,
  ]
  return parts.filter(Boolean).join('和 ')
}

import { platformApi } from '@renderer/platform/api'
import type { ProjectRecord } from '@shared/projects/types'
import { unitWordsOf } from '@shared/text/unit-words'

const spaced = (part: string) => (/^\d/.test(part) ? ` ${part}` : part)

/** What only this machine has of a team's work, as " 1 章正文和 2 项资料". Says nothing where the host cannot tell. */
export async function describeUnshared({ id, projectKind }: ProjectRecord): Promise<string> {
  const answer = await platformApi.readUnsharedWork({ projectId: id }).catch(() => undefined)
  if (!answer?.success) return ''
  const { chapters, others, copies, replacedTexts, settings } = answer.result
  const parts = [
    chapters > 0 && `${chapters} ${unitWordsOf(projectKind).counter}正文`,
    others > 0 && `${others} 项资料`,
    copies > 0 && `${copies} 份冲突副本`,
    replacedTexts > 0 && `${replacedTexts} 段“同步日志”里的旧内容`,
    ...settings,
  ].filter((part) => part !== false)
  return [parts.slice(0, -1).join('、'), ...parts.slice(-1)].filter(Boolean).map(spaced).join('和')
}

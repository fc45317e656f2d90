// The answers that this page waits for. They are paid for, and come to nobody else.
import { asRecord } from '@shared/values'
import { taskLabel } from './log/task-labels'

interface AskedRequest {
  task: string
  context?: unknown
}

const awaited = new Set<AskedRequest>()

export async function whileAwaited<Answer>(request: AskedRequest, answer: Promise<Answer>): Promise<Answer> {
  awaited.add(request)
  try {
    return await answer
  } finally {
    awaited.delete(request)
  }
}

/** All of them, or those for one project or some of its chapters, in a sentence. */
export function describeAwaited(projectId?: string, chapterIds?: readonly unknown[]): string | undefined {
  function isMeant({ context }: AskedRequest): boolean {
    const asked = asRecord(context)
    return (!projectId || asked.projectId === projectId) && (!chapterIds || chapterIds.includes(asked.chapterId))
  }
  const labels = new Set([...awaited].filter(isMeant).map(({ task }) => taskLabel(task)))
  return labels.size > 0 ? `“${[...labels].join('”、“')}”正在进行，还没有收到结果。` : undefined
}

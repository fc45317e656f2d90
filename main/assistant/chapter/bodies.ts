import { readStoredChapterBody, readStoredDocumentBody } from '@main/workspace/chapters'
import type { WorkspaceStore } from '@main/workspace/store'

export interface ChapterBodyOptions {
  workspace: Pick<WorkspaceStore, 'ensureWorkspaceDb' | 'flushMutations' | 'replaceChapterBody'>
  /** Rejects when this user may not write the project's team text. */
  assertTeamTextWritable(projectId: string): Promise<void>
}

export type ChapterBodies = ReturnType<typeof createChapterBodies>

/** The bodies as they are stored, character for character: a proposal is only good for the very body it was made on. */
export function createChapterBodies({ workspace, assertTeamTextWritable }: ChapterBodyOptions) {
  async function read(projectId: string, chapterId: string): Promise<string> {
    await workspace.flushMutations()
    const body = readStoredChapterBody(await workspace.ensureWorkspaceDb(), projectId, chapterId)
    if (body === undefined) throw new Error(`Chapter not found: ${chapterId}`)
    return body
  }

  /** Of a document beside a chapter; empty when it is gone. */
  async function readDocument(projectId: string, documentId: string): Promise<string> {
    await workspace.flushMutations()
    return readStoredDocumentBody(await workspace.ensureWorkspaceDb(), projectId, documentId) ?? ''
  }

  /** Answers the id of the version that keeps the old body. */
  async function write(projectId: string, chapterId: string, change: (stored: string) => string): Promise<string> {
    await assertTeamTextWritable(projectId)
    return workspace.replaceChapterBody(projectId, chapterId, change)
  }

  function commitChapterEdit(projectId: string, chapterId: string, oldBody: string, newBody: string): Promise<string> {
    return write(projectId, chapterId, (stored) => {
      if (stored !== oldBody) throw new Error('正文已在提案生成后发生变化，请重新生成或重新审阅后再采纳。')
      return newBody
    })
  }

  return { read, readDocument, write, commitChapterEdit, assertWritable: assertTeamTextWritable }
}

import { platformApi } from '@renderer/platform/api'
import { isDigest } from '@shared/text/digest'
import type { ProjectWorkspace } from '@shared/workspace/types'

/**
 * For a copy or an export: with the whole text of every version and de-AI version in the place of its digest. Rejects when
 * they cannot be read.
 */
export async function withWholeTexts(projectId: string, workspace: ProjectWorkspace): Promise<ProjectWorkspace> {
  const { chapters, chapterVersions } = workspace
  const texts = [...chapters.map(({ humanizedContent }) => humanizedContent), ...chapterVersions.map((v) => v.content)]
  if (!texts.some(isDigest)) return workspace
  const answer = await platformApi.loadWorkspace({ partial: true, projectId })
  const stored = answer.success ? answer.payload.workspaces[projectId] : undefined
  if (!stored) throw new Error((!answer.success && answer.error) || '历史版本读取失败')

  const humanized = new Map(stored.chapters.map(({ id, humanizedContent }) => [id, humanizedContent]))
  const versions = new Map(stored.chapterVersions.map(({ id, content }) => [id, content]))
  // What is gone by now has been deleted.
  const wholeOf = (held: string, text = '') => (isDigest(held) ? text : held)
  return {
    ...workspace,
    chapters: chapters.map((chapter) => {
      return { ...chapter, humanizedContent: wholeOf(chapter.humanizedContent, humanized.get(chapter.id)) }
    }),
    chapterVersions: chapterVersions
      .filter(({ id, content }) => !isDigest(content) || versions.has(id))
      .map((version) => ({ ...version, content: wholeOf(version.content, versions.get(version.id)) })),
  }
}

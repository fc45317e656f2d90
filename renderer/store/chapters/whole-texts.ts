import { platformApi } from '@renderer/platform/api'
import { isDigest } from '@shared/text/digest'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { joinVersions } from './stored-versions'

/** For a copy or an export: with every version, and the whole text of each de-AI version. Rejects when they cannot be read. */
export async function withWholeTexts(projectId: string, workspace: ProjectWorkspace): Promise<ProjectWorkspace> {
  const answer = await platformApi.loadWorkspace({ partial: true, projectId })
  if (!answer.success) throw new Error(answer.error || '历史版本读取失败')
  // A work that has just been made may not be stored yet.
  const { chapters = [], chapterVersions = [] } = answer.payload.workspaces[projectId] ?? {}
  const stored = new Map(chapters.map((chapter) => [chapter.id, chapter]))
  return {
    ...workspace,
    chapters: workspace.chapters.map((chapter) => {
      const { humanizedContent = '', humanizedFrom } = stored.get(chapter.id) ?? {}
      if (!isDigest(chapter.humanizedContent) && chapter.humanizedContent !== humanizedContent) return chapter
      return { ...chapter, humanizedContent, ...(humanizedFrom && { humanizedFrom }) }
    }),
    chapterVersions: joinVersions(
      workspace.chapterVersions.filter(({ content }) => !isDigest(content)),
      chapterVersions,
    ),
  }
}

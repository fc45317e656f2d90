import { castFor } from '@renderer/ai/context/cast'
import { useAppStore } from '@renderer/store'
import { pickFields } from '@shared/values'
import { useChapterTask } from './chapter-task'

const TIME_LIMIT_MS = 180_000

export function useChapterSummary() {
  const store = useAppStore()
  const { isRunning, run, ask } = useChapterTask({
    key: 'chapter-summary',
    kind: 'chapter-summary',
    busyText: '已在生成摘要',
    failureText: () => 'AI 摘要生成失败',
  })

  const generate = () =>
    run(async (subject) => {
      const { project, workspace, chapter, title, text, unit } = subject
      if (!text) throw new Error(`当前${unit}没有正文内容，无法生成摘要`)
      const wording =
        project.projectKind === 'short-drama'
          ? { label: 'AI 生成分集集纲', description: `为《${title}》提炼完整分集集纲` }
          : { label: 'AI 生成章节摘要', description: `为《${title}》提炼摘要` }
      const { content, truncated } = await ask(
        subject,
        { ...wording, timeoutMs: TIME_LIMIT_MS },
        {
          task: 'chapter-summarize',
          context: {
            ...subject.context,
            chapterTitle: chapter.title,
            chapterContent: text,
            dramaMode: project.dramaMode,
            dramaLanguage: project.dramaLanguage,
            characters: castFor(workspace.characters),
            organizations: pickFields(workspace.organizations, 'id', 'name', 'type', 'description', 'motto'),
            characterRelationships: workspace.characterRelationships,
            organizationMemberships: workspace.organizationMemberships,
          },
        },
      )
      const summary = content.trim()
      if (!summary) throw new Error('AI 返回了空摘要')
      if (truncated) throw new Error('AI 的摘要没有写完，已保留原来的摘要')
      const isThere = store.projectWorkspaces[project.id]?.chapters.some(({ id }) => id === chapter.id)
      if (!isThere) throw new Error(`当前${unit}已经不存在`)
      store.updateChapter(chapter.id, { summary }, { projectId: project.id })
      return { summary, title }
    })

  return { isGenerating: isRunning, generate }
}

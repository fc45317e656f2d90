import { buildReferenceContext } from '@renderer/ai/context/references'
import { useAppStore } from '@renderer/store'
import type { AiContextOf } from '@shared/ai/tasks/table'
import { SHORT_DRAMA_SKILL_ID } from '@shared/skills/selection'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { projectBasics, useAiAction } from '../ai-action'

export function useInspirationPack() {
  const store = useAppStore()
  const message = useMessage()
  const { running, run } = useAiAction({
    key: 'inspiration-pack',
    kind: 'inspiration',
    panel: 'inspiration',
    label: 'AI 生成灵感',
    fallback: 'AI 生成灵感失败，请稍后重试',
  })

  function buildContext(focusType: string): AiContextOf<'inspiration-pack'> {
    const { currentProject: project, selectedChapter: chapter } = store
    const referenceIds = project?.selectedReferenceWorkIds ?? []
    return {
      ...projectBasics(project),
      ...buildReferenceContext(referenceIds, store.referenceWorks, store.projectKnowledgeDocuments),
      projectKind: project?.projectKind ?? 'novel',
      chapterTitle: chapter?.title,
      chapterSummary: chapter?.summary,
      chapterContent: '',
      focusType,
      existingInspirationTitles: store.inspirationEntries.map(({ title }) => title),
      worldviewEntries: store.worldviewEntries,
      characters: store.characters,
      organizations: store.organizations,
      characterRelationships: store.characterRelationships,
      organizationMemberships: store.organizationMemberships,
      outlineItems: store.outlineItems,
      forcedSkillIds: project?.projectKind === 'short-drama' ? [SHORT_DRAMA_SKILL_ID] : undefined,
    }
  }

  async function generate(focus: string): Promise<void> {
    if (running.value) return
    // Before the read: another project may be open after it.
    const context = buildContext(focus)
    try {
      const chapter = await store.readChapterWithBody(store.selectedChapterId)
      context.chapterContent = getPlainTextFromEditorContent(chapter?.content)
    } catch (error) {
      return void message.error(`正文读取失败：${errorMessage(error)}`)
    }
    await run(
      `正在生成「${focus}」主题的灵感卡片`,
      { task: 'inspiration-pack', context, failureText: 'AI 生成灵感失败，请检查模型配置' },
      ({ entries }, projectId) => {
        if (entries.length === 0) throw new Error('AI 没有返回有效灵感卡片')
        entries.forEach(({ type = focus, title, content = 'AI 未返回有效灵感内容', tags }, index) => {
          const card = { type, title: title ?? `${focus} ${index + 1}`, content, tags }
          store.createInspirationEntry({ ...card, source: 'ai' }, projectId)
        })
        return `已生成 ${entries.length} 张${focus}灵感卡片`
      },
    )
  }

  return { running, generate }
}

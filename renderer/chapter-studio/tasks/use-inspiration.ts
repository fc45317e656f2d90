import { addInspirationCards, buildInspirationContext } from '@renderer/ai/inspiration-pack'
import { useAppStore } from '@renderer/store'
import { toldPlot } from '@shared/episodes/told-plot'
import { useChapterTask } from './chapter-task'

export function useChapterInspiration() {
  const store = useAppStore()
  const { isRunning, run, ask } = useChapterTask({
    key: 'chapter-inspiration',
    kind: 'inspiration',
    busyText: '已在生成灵感',
    failureText: ({ counter }) => `本${counter}灵感生成失败`,
  })

  const generate = (focus: string) =>
    run(async (subject) => {
      const { project, workspace, chapter, title, text, counter } = subject
      const { entries, truncated } = await ask(
        subject,
        { label: `AI 生成本${counter}灵感`, description: `正在为《${title}》生成「${focus}」灵感卡片` },
        {
          task: 'inspiration-pack',
          context: {
            ...(await buildInspirationContext(store, project, focus, text, chapter.id)),
            chapterTitle: chapter.title,
            chapterSummary: toldPlot(workspace, chapter, text),
            chapterContent: text,
          },
        },
      )
      return { report: addInspirationCards(store, project.id, focus, entries), truncated }
    })

  return { isGenerating: isRunning, generate }
}

import { castAround } from '@renderer/ai/context/cast'
import { useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { changeRecord } from '@renderer/store/change-record'
import { isPlaceholderSummary, tellsChapterAlone } from '@shared/chapters/outline-summary'
import { cutText } from '@shared/values'
import { type TaskSubject, useChapterTask } from './chapter-task'

const LEAST_TIME_LIMIT_MS = 180_000
const SHOWN_PLAN_LENGTH = 300
const shown = (plan: string) => cutText(plan, SHOWN_PLAN_LENGTH, '…')

export function useChapterSummary() {
  const store = useAppStore()
  const confirm = useConfirm()
  const { isRunning, run, ask } = useChapterTask({
    key: 'chapter-summary',
    kind: 'chapter-summary',
    busyText: '已在生成摘要',
    failureText: () => 'AI 摘要生成失败',
  })

  /** What the author has written meanwhile stays. */
  function keep({ project, chapter, unit }: TaskSubject, summary: string): void {
    const change = { base: { summary: chapter.summary }, own: { summary } }
    const address = { projectId: project.id, list: 'chapters', id: chapter.id } as const
    const contested = changeRecord(store, address, change, { late: 'yields' })
    if (!contested) throw new Error(`当前${unit}已经不存在`)
    if (contested.length > 0) throw new Error('生成期间摘要已被改写，已保留改写的；AI 写的可在“AI 调用记录”里找到')
  }

  /** The plan in the outline stays, unless the author gives up the very text that stands there. */
  async function offerToOutline({ project, workspace, chapter, title }: TaskSubject, summary: string): Promise<void> {
    function findItem() {
      const { outlineItems, chapters } = store.getProjectWorkspace(project.id)
      const item = outlineItems.find(({ id }) => id === chapter.outlineItemId)
      return item && tellsChapterAlone(item, chapter, chapters) ? item : undefined
    }
    let item = findItem()
    if (item?.summary !== workspace.outlineItems.find(({ id }) => id === item?.id)?.summary) return
    let answered = ''
    for (; item && item.summary !== answered && !isPlaceholderSummary(item.summary); item = findItem()) {
      answered = item.summary
      const isGivenUp = await confirm({
        title: '大纲里已有剧情描述',
        content: `《${title}》绑定的大纲节点写着：\n${shown(answered)}\n\n新生成的是：\n${shown(summary)}\n\n要换成新生成的吗？`,
        positiveText: '换成新的',
        negativeText: '保留原来的',
        unasked: true,
      })
      if (!isGivenUp) return
    }
    if (item) store.updateOutlineItem(item.id, { summary }, { projectId: project.id })
  }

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
        { ...wording, leastTimeoutMs: LEAST_TIME_LIMIT_MS },
        {
          task: 'chapter-summarize',
          context: {
            ...subject.context,
            chapterTitle: chapter.title,
            chapterContent: text,
            dramaMode: project.dramaMode,
            dramaLanguage: project.dramaLanguage,
            ...castAround(workspace, [text]),
          },
        },
      )
      const summary = content.trim()
      if (!summary) throw new Error('AI 返回了空摘要')
      if (truncated) throw new Error('AI 的摘要没有写完，已保留原来的摘要')
      keep(subject, summary)
      // The next chapter's summary needs no answer.
      void offerToOutline(subject, summary)
      return { summary, title }
    })

  return { isGenerating: isRunning, generate }
}

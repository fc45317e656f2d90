import { castAround } from '@renderer/ai/context/cast'
import { type Question, useConfirm } from '@renderer/design/confirm'
import { useAppStore } from '@renderer/store'
import { inItsWork } from '@renderer/store/other-work'
import { doubtAbout } from '@shared/ai/doubtful-text'
import { bookOf } from '@shared/chapters/book'
import { sourceMarkOf } from '@shared/chapters/source-mark'
import { isStandIn } from '@shared/stand-ins/texts'
import { cutText, errorMessage, isSameValue } from '@shared/values'
import { type TaskSubject, useChapterTask } from './chapter-task'

const LEAST_TIME_LIMIT_MS = 180_000
/** The least that the two forms of a summary are asked for. */
const [CHAPTER_SUMMARY, EPISODE_SUMMARY] = [80, 600]
const SHOWN_PLAN_LENGTH = 300
const FAILURE = 'AI 摘要生成失败'
const shown = (plan: string) => cutText(plan, SHOWN_PLAN_LENGTH, '…')

/** Either of the two texts that stand in the way may be blank. */
function questionAbout({ title, counter }: TaskSubject, [own, planned]: readonly string[], summary: string): Question {
  const word = counter === '集' ? '集纲' : '摘要'
  const parts = [
    own && own !== planned && `《${title}》的${word}写着：\n${shown(own)}`,
    planned && `《${title}》${own === planned ? `的${word}和` : ''}绑定的大纲节点写着：\n${shown(planned)}`,
    `新生成的是：\n${shown(summary)}`,
    '要换成新生成的吗？',
  ]
  return {
    title: planned ? '大纲里已有剧情描述' : `已有${word}`,
    content: parts.filter(Boolean).join('\n\n'),
    positiveText: '换成新的',
    negativeText: '保留原来的',
    unasked: true,
  }
}

export function useChapterSummary() {
  const store = useAppStore()
  const confirm = useConfirm()
  const { isRunning, run, ask } = useChapterTask({
    key: 'chapter-summary',
    kind: 'chapter-summary',
    busyText: '已在生成摘要',
    failureText: () => FAILURE,
  })

  /**
   * A chapter and the outline item that tells it alone have one summary. Stand-ins are filled. For what the author has
   * written he is asked once, and again when other texts stand there by the time of the answer.
   */
  async function keep(subject: TaskSubject, summary: string): Promise<boolean> {
    const projectId = subject.project.id
    const { id } = subject.chapter
    const length = Math.min(
      subject.text.length,
      subject.project.projectKind === 'short-drama' ? EPISODE_SUMMARY : CHAPTER_SUMMARY,
    )
    const doubt = doubtAbout(summary, { length, given: subject.text, wishes: '用中文' })
    const question = {
      title: inItsWork(store, projectId, `${doubt}，仍然存为摘要吗？`),
      content: shown(summary),
      positiveText: '仍然保存',
      unasked: true,
    }
    if (doubt && !(await confirm(question))) return false

    function present() {
      const workspace = store.projectWorkspaces[projectId]
      const chapter = workspace?.chapters.find((one) => one.id === id)
      if (!workspace || !chapter) throw new Error(`当前${subject.unit}已经不存在`)
      return { chapter, item: bookOf(workspace).ownItemOf(chapter) }
    }

    const told = { summary, summarySource: sourceMarkOf(subject.text) }
    if (isStandIn(present().chapter.summary)) store.updateChapter(id, told, { projectId })
    for (let agreed: string[] = []; ; ) {
      const { chapter, item } = present()
      const texts = [chapter.summary, item?.summary ?? ''].map((text) =>
        isStandIn(text) || text === summary ? '' : text,
      )
      if (!texts.some(Boolean) || isSameValue(texts, agreed)) {
        store.updateChapter(id, told, { projectId })
        if (item) store.updateOutlineItem(item.id, { summary }, { projectId })
        return true
      }
      const question = questionAbout(subject, texts, summary)
      const title = inItsWork(store, projectId, question.title)
      if (!(await confirm({ ...question, title }))) return chapter.summary === summary
      agreed = texts
    }
  }

  const write = () =>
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
      if (truncated) throw new Error('AI 的摘要没有写完，没有保存，请重试')
      return { subject, summary, title }
    })

  async function generate() {
    const outcome = await write()
    if (!outcome.ok) return outcome
    // The next chapter's summary needs no answer.
    try {
      return { ...outcome, isWritten: await keep(outcome.subject, outcome.summary) }
    } catch (error) {
      return { ok: false as const, reason: errorMessage(error, FAILURE) }
    }
  }

  return { isGenerating: isRunning, generate }
}

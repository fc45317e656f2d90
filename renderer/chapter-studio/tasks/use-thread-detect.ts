import { useAppStore } from '@renderer/store'
import { chapterWithin } from '@shared/ai/context-budget'
import type { DetectedPlotThread } from '@shared/ai/writing-results'
import { isOpenAt } from '@shared/opening/author-changes'
import { knownThreadTest } from '@shared/opening/known-material'
import { ref } from 'vue'
import { useChapterTask } from './chapter-task'

const SCANNED_LENGTH = 6000

export interface ThreadCandidate extends DetectedPlotThread {
  selected: boolean
}

export function useChapterThreadDetect() {
  const store = useAppStore()
  const { isRunning, run, ask } = useChapterTask({
    key: 'chapter-thread-detect',
    kind: 'plot-thread',
    busyText: '已在识别中',
    failureText: () => 'AI 识别伏笔失败',
  })
  const detected = ref<ThreadCandidate[]>([])
  const modalVisible = ref(false)
  const scanned = ref({ projectId: '', chapterId: '', title: '' })

  const start = () =>
    run(async (subject) => {
      const { project, workspace, chapter, title, text, unit, counter } = subject
      if (!text) throw new Error(`${unit}暂无正文，无法识别伏笔`)
      const { entries, truncated } = await ask(
        subject,
        { label: 'AI 识别伏笔', description: `扫描《${title}》的潜在伏笔` },
        {
          task: 'plot-thread-detect',
          context: {
            ...subject.context,
            chapterTitle: title,
            chapterContent: chapterWithin(text, SCANNED_LENGTH),
            existingThreads: workspace.plotThreads
              .filter(isOpenAt(workspace, chapter.id))
              .map((thread) => thread.title),
          },
        },
      )
      if (entries.length === 0)
        throw new Error(truncated ? 'AI 的回答没有写完，请重试' : `AI 未在本${counter}识别到明确伏笔`)
      scanned.value = { projectId: project.id, chapterId: chapter.id, title }
      // Models repeat what they were told not to, and the text goes on holding what the author doesn't want.
      const isKnown = knownThreadTest(store.getProjectWorkspace(project.id))
      detected.value = entries.map((entry) => ({ ...entry, selected: !isKnown(entry.title) }))
      modalVisible.value = true
      return { truncated }
    })

  /** Answers how many were added. */
  function confirmAdd(): number {
    // A closing dialog still takes the second click of a double click.
    const picked = modalVisible.value ? detected.value.filter(({ selected }) => selected) : []
    const { projectId, chapterId } = scanned.value
    if (picked.length > 0) {
      const isKnown = knownThreadTest(store.getProjectWorkspace(projectId))
      const declined = detected.value.filter(({ selected, title }) => !selected && !isKnown(title))
      store.declinePlotThreads(
        declined.map(({ title }) => title),
        projectId,
      )
    }
    for (const { title, description, tags } of picked) {
      store.createPlotThread({ title, description, tags, openedInChapterId: chapterId }, projectId)
    }
    if (picked.length > 0) modalVisible.value = false
    return picked.length
  }

  return { detected, modalVisible, scanned, isDetecting: isRunning, start, confirmAdd }
}

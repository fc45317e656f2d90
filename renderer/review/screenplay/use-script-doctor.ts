// The script doctor: a report on the open episode, and a revision from the findings that the author ticks.
// Both are kept as artifacts and told in the global assistant's conversation. The episode's text never changes.
import { ANSWER_CUT } from '@renderer/ai/client'
import { runScreenplayTask } from '@renderer/ai/screenplay-task'
import { trackAi } from '@renderer/ai/tracked'
import { useOutcome } from '@renderer/ai/use-outcome'
import { useAppStore } from '@renderer/store'
import { readEpisode } from '@renderer/store/chapters/episode-text'
import type { ScreenplayReview, ScreenplayRevision } from '@shared/ai/tasks/screenplay'
import type { CutMark } from '@shared/ai/types'
import type { ChapterAddress } from '@shared/chapters/chapter-key'
import { isOfText } from '@shared/chapters/source-mark'
import type { FrozenEpisode } from '@shared/review/resume'
import { formatScreenplayResult } from '@shared/review/screenplay-text'
import { useMessage } from 'naive-ui'
import { defineStore } from 'pinia'
import { ref, shallowRef } from 'vue'
import { CHAPTER_REVIEW_TASK_PREFIX, REVIEW_TASK } from '../state'

export interface Consultation extends ChapterAddress, Pick<FrozenEpisode, 'title' | 'sourceContentHash'> {
  result: (ScreenplayReview | ScreenplayRevision) & CutMark
}

export const useScriptDoctor = defineStore('script-doctor', () => ({
  consultation: shallowRef<Consultation>(),
  tickedIndexes: ref<number[]>([]),
  isShown: ref(false),
  isRevising: ref(false),
}))

export const findingsOf = ({ result }: Consultation) => ('findings' in result ? result.findings : [])

const inputOf = (projectId: string, episode: FrozenEpisode) => ({
  projectId,
  title: episode.title,
  sourceText: episode.sourceText,
  sourceHash: episode.sourceContentHash,
  sourceArtifactId: episode.chapterId,
  specialty: 'script-doctor' as const,
})

export function useScriptDoctorEntries() {
  const store = useAppStore()
  const doctor = useScriptDoctor()
  const message = useMessage()
  const tell = useOutcome()

  const taskOf = (projectId: string, label: string) => ({
    ...REVIEW_TASK,
    key: `${CHAPTER_REVIEW_TASK_PREFIX}${projectId}:script-doctor`,
    projectId,
    label,
  })

  function publish(heading: string, consultation: Consultation): void {
    const { projectId, result } = consultation
    doctor.consultation = consultation
    doctor.tickedIndexes = findingsOf(consultation).map((_, index) => index)
    doctor.isShown = projectId === store.selectedProjectId
    store.pushAssistantMessage(`${heading}\n\n${formatScreenplayResult(result)}`, { projectId })
    if (result.truncated) message.warning(ANSWER_CUT)
  }

  async function examine({ projectId, chapterId }: ChapterAddress): Promise<void> {
    await store.assertNoCanonicalChapterConflict(chapterId, projectId)
    const episode = await readEpisode(store, { projectId, chapterId })
    const { title, sourceText, sourceContentHash } = episode
    if (!sourceText) throw new Error('当前分集正文为空，无法进行专项审阅')
    const input = inputOf(projectId, episode)
    const result = await trackAi(taskOf(projectId, '剧本医生'), (run) =>
      runScreenplayTask('screenplay-review', { ...input, userPrompt: '从多个内部视角做剧本医生会诊' }, run),
    )
    publish('【独立剧本专项审阅 · 剧本医生】', { projectId, chapterId, title, sourceContentHash, result })
  }

  async function consult(): Promise<void> {
    if (!store.selectedChapter) return void message.warning('请先选择需要专项审阅的分集')
    const waiting = message.loading('剧本医生正在读取当前正文并生成独立报告…', { duration: 0 })
    const episode = { projectId: store.selectedProjectId, chapterId: store.selectedChapterId }
    await tell(examine(episode).finally(waiting.destroy), '剧本专项审阅失败', '剧本医生结果已保存到独立剧本产物')
  }

  async function writeRevision(consultation: Consultation): Promise<void> {
    const { projectId, sourceContentHash } = consultation
    const findings = findingsOf(consultation)
    const ticked = doctor.tickedIndexes.filter((index) => findings[index])
    if (ticked.length === 0) return void message.warning('请至少选择一条专项建议后再生成修订版本')
    const episode = await readEpisode(store, consultation)
    if (!isOfText(sourceContentHash, episode.sourceText)) {
      doctor.tickedIndexes = []
      return void message.warning('当前正文已发生变化，上一份专项建议已过期；请重新运行专项审阅')
    }
    const input = {
      ...inputOf(projectId, episode),
      selectedFindings: ticked.flatMap((index) => findings[index] ?? []),
      selectedFindingIds: ticked.map(String),
      userPrompt: '只按用户选中的专项建议生成最小必要修订版本',
    }
    const result = await trackAi(taskOf(projectId, '生成剧本修订版本'), (run) =>
      runScreenplayTask('screenplay-repair', input, run),
    )
    publish('【独立剧本修订版本已生成】', { ...consultation, result })
    message.success('修订版本已保存为新的 screenplay artifact，正式正文未改变')
  }

  async function revise(consultation: Consultation): Promise<void> {
    if (doctor.isRevising) return
    doctor.isRevising = true
    await tell(writeRevision(consultation), '生成 screenplay 修订版本失败')
    doctor.isRevising = false
  }

  return { consult, revise }
}

import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { findFineStoryboardCheckpoint, readFineStoryboardCheckpoint } from '@shared/storyboard/fine-checkpoint'
import { FINE_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { fineStoryboardUnitId, inspectFineStoryboardBatch } from '@shared/storyboard/unit-batches'
import { errorMessage } from '@shared/values'
import { runScriptSplit } from './split/run'

interface Answer {
  ok: boolean
  message: string
}

const refused = (message: string): Answer => ({ ok: false, message })

/**
 * Goes on with the open episode's unfinished fine storyboard. Answers as soon as the run is under way: it takes
 * minutes, and the author may want to talk on.
 */
export async function continueFineStoryboard(prompt: string): Promise<Answer> {
  const store = useAppStore()
  const { currentProject: project, selectedChapter: chapter } = store
  if (project?.projectKind !== 'short-drama' || !chapter) return refused('请先选择一个短剧分集，再继续精细分镜。')

  store.flushEditorContent()
  const openId = store.selectedChapterParallelDocument?.id
  const checkpoint = findFineStoryboardCheckpoint(store.chapterParallelDocuments, chapter.id, openId)
  if (!checkpoint)
    return refused('当前分集还没有精细分镜检查点；请先在“拆分剧本”的“其他拆分稿”里选“精细分镜”，生成首批 B 段。')

  const scan = await platformApi.scanProjectSkills(project.id)
  const offered = scan.success ? scan.skills.filter(({ id }) => id === FINE_STORYBOARD_SKILL_ID) : []
  const skill = offered.find(({ enabled }) => enabled) ?? offered[0]
  if (!skill) return refused('项目没有启用 fine-storyboard-v1 Skill，无法续接。')

  const { unitNumbers } = inspectFineStoryboardBatch(readFineStoryboardCheckpoint(checkpoint.content))
  const next = fineStoryboardUnitId(Math.max(0, ...unitNumbers) + 1)
  const underWay = {
    ok: true,
    message: `已从精细分镜检查点继续，${next} 及后续段落已交给同一 Skill 续批；请在平行文档中查看结构终检和待人工验收状态。`,
  }
  return new Promise((answer) => {
    let hasStarted = false
    function start(): void {
      hasStarted = true
      answer(underWay)
    }
    function fail(error: unknown): void {
      const message = `精细分镜续接失败：${errorMessage(error)}`
      if (hasStarted) store.notifyAuthor(message)
      else answer(refused(message))
    }
    void runScriptSplit(chapter, skill, checkpoint.modelKey || store.appSettings.model, {
      project,
      resumeFineStoryboardDocument: checkpoint,
      userContinuationPrompt: prompt,
      onStart: start,
      onError: fail,
    }).then(() => answer(refused('精细分镜续接未生成结果，请查看任务错误或检查点。')))
  })
}

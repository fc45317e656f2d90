import { useAppStore } from '@renderer/store'
import { messagesOf } from '@renderer/store/other-work'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { convertToDirectorScript, type DirectorSkill } from './director-script'
import { runDirectorScriptBatch } from './director-script-batch'
import type { BatchEpisode } from './episode-batch'

/** Turns screenplays into director scripts and tells the author how it went. None of its members rejects. */
export function useDirectorScript() {
  const store = useAppStore()
  const message = useMessage()

  /** Answers the new text, or nothing when the episode stays as it was. */
  async function runDirectorScriptForChapter(
    chapter: BatchEpisode,
    skill: DirectorSkill,
    modelKey: string,
    userPrompt = '',
  ): Promise<string | undefined> {
    const { currentProject: project } = store
    if (project?.projectKind !== 'short-drama') {
      message.error('请先打开一个短剧项目并选择分集。')
      return undefined
    }
    const closing = messagesOf(store, project.id, message)
    try {
      const conversion = await convertToDirectorScript(store, {
        projectId: project.id,
        chapterId: chapter.id,
        skill,
        modelKey,
        userPrompt,
      })
      if (conversion.refusal !== undefined) closing.warning(conversion.refusal)
      else closing.success(`《${conversion.title}》导演剧本已转化并覆盖保存。`)
      return conversion.script
    } catch (error) {
      closing.error(errorMessage(error))
      return undefined
    }
  }

  return {
    runDirectorScriptForChapter,
    runDirectorScriptBatch: (
      chapters: readonly BatchEpisode[],
      skill: DirectorSkill,
      modelKey: string,
      concurrency?: number,
      userPrompt = '',
    ) => runDirectorScriptBatch(store, message, { chapters, skill, modelKey, concurrency, userPrompt }),
  }
}

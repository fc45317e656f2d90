// What the studio's controls start for the storyboards of an episode.
import type { AskToContinue } from '@renderer/ai/kept-run'
import { choose, useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { messagesOf } from '@renderer/store/other-work'
import type { ChapterRecord } from '@shared/chapters/types'
import { MAX_STORYBOARD_USER_PROMPT_LENGTH } from '@shared/storyboard/parallel-documents'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import type { SplitSkill } from '@shared/storyboard/split-target'
import type { StoryboardSoftCheckIssue } from '@shared/storyboard/types'
import { cutText, errorMessage, trimmedText } from '@shared/values'
import { useMessage } from 'naive-ui'
import { runScriptSplitBatch } from './batch'
import type { SplitConfigConfirmPayload } from './dialog/confirm'
import { configOpening } from './dialog/opening'
import { isScreenplayWorkflow } from './dialog/skills'
import { convertToDirectorScript, type DirectorScriptChoices } from './director-script'
import { runDirectorScriptBatch } from './director-script-batch'
import type { ScriptSplitRunOptions } from './run-options'
import { runScriptSplit } from './split/run'
import { useScreenplayWorkflowEntry } from './workflow/use-screenplay-workflow'

const SHOWN_SEGMENT_LENGTH = 1000

export function useStoryboardEntries() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const { handleScreenplayWorkflowConfirm } = useScreenplayWorkflowEntry()

  const splitEpisode = (chapter: ChapterRecord, skill: SplitSkill, modelKey: string, options: ScriptSplitRunOptions) =>
    runScriptSplit(chapter, skill, modelKey, {
      ...options,
      message: messagesOf(store, store.selectedProjectId, message),
    })

  /** The dialog goes, its run begins. */
  function takeTargets({ chapterIds }: SplitConfigConfirmPayload): ChapterRecord[] {
    configOpening.value = undefined
    return chapterIds.flatMap((id) => store.chapters.find((chapter) => chapter.id === id) ?? [])
  }

  const askToContinue: AskToContinue = async (results) => {
    const answer = await choose(confirm, {
      title: '上次没有写完，接着写吗？',
      content: `剧本、设置和补充要求都没有变，已收到的 ${results} 个部分可以直接接上，不再计费。从头开始会全部再次计费。`,
      positiveText: '接着写',
      negativeText: '从头开始',
    })
    return answer && answer === 'positive'
  }

  function handleSplitConfigConfirm(config: SplitConfigConfirmPayload): void {
    const { mode, skill, modelKey, userPrompt, storyboardOptions, storyboardAutoSoftCheckEnabled } = config
    const chapters = takeTargets(config)
    const [first] = chapters
    if (!first) return
    const choices = { userPrompt, storyboardOptions, storyboardAutoSoftCheckEnabled }
    if (isScreenplayWorkflow(mode)) {
      handleScreenplayWorkflowConfirm(mode, first, skill, modelKey, userPrompt, askToContinue).catch((error) =>
        message.error(errorMessage(error, '剧本全流程执行失败')),
      )
    } else if (config.targetMode === 'current') void splitEpisode(first, skill, modelKey, { ...choices, askToContinue })
    else {
      const { concurrency, skipsMade } = config
      void runScriptSplitBatch(store, message, { ...choices, chapters, skill, modelKey, concurrency, skipsMade })
    }
  }

  /** Tells how it went. */
  async function runDirectorScriptForChapter(chapterId: string, choices: DirectorScriptChoices): Promise<void> {
    const projectId = store.selectedProjectId
    const closing = messagesOf(store, projectId, message)
    try {
      const { title, refusal } = await convertToDirectorScript(store, { projectId, chapterId, ...choices })
      if (refusal) closing.warning(refusal)
      else closing.success(`《${title}》导演剧本已转化并覆盖保存。`)
    } catch (error) {
      closing.error(errorMessage(error))
    }
  }

  function handleDirectorConfigConfirm(config: SplitConfigConfirmPayload): void {
    if (config.mode !== 'director') return
    store.flushEditorContent()
    const { skill, modelKey, userPrompt, concurrency } = config
    const chapters = takeTargets(config)
    const [first] = chapters
    if (!first) return
    const choices = { skill, modelKey, userPrompt }
    if (config.targetMode === 'current') void runDirectorScriptForChapter(first.id, choices)
    else void runDirectorScriptBatch(store, message, { ...choices, chapters, concurrency })
  }

  /** Of the open storyboard, as its author has just left it. */
  async function remake(options: ScriptSplitRunOptions): Promise<void> {
    const { selectedChapterParallelDocument: open, selectedChapter: chapter } = store
    if (!chapter || !open?.storyboardOptions || !isAutomaticStoryboardSkillId(open.skillId)) return
    const scan = await platformApi.scanProjectSkills(store.selectedProjectId)
    const skill = scan.success ? scan.skills.find(({ id }) => id === open.skillId) : undefined
    if (!skill) return void message.error('当前项目未找到该分镜使用的技能，请先同步技能。')
    store.flushEditorContent()
    const softCheckDocument = store.chapterParallelDocuments.find(({ id }) => id === open.id)
    if (!softCheckDocument || (options.repairSegmentVideo && !softCheckDocument.storyboardSoftCheck)) return
    await splitEpisode(chapter, skill, open.modelKey || store.appSettings.model, { ...options, softCheckDocument })
  }

  return {
    handleSplitConfigConfirm,
    handleDirectorConfigConfirm,
    /** Checks it again, or repairs one finding of its check. */
    handleStoryboardSoftCheck: (repairIssue?: StoryboardSoftCheckIssue) => remake({ repairIssue }),
    /** Makes one video segment anew. */
    handleStoryboardSegmentRepair: (repairSegmentVideo: number, instruction = '') =>
      remake({
        repairSegmentVideo,
        askToUse: (fault, text) =>
          confirm({
            title: '仍然使用重修的这一段吗？',
            content: `${fault}\n\n${cutText(text, SHOWN_SEGMENT_LENGTH, '…')}`,
            positiveText: '仍然使用',
            negativeText: '保留原稿',
            unasked: true,
          }),
        userPrompt: trimmedText(instruction, MAX_STORYBOARD_USER_PROMPT_LENGTH),
      }),
  }
}

// What the studio's controls start for the storyboards of an episode.
import { choose, useConfirm } from '@renderer/design/confirm'
import { platformApi } from '@renderer/platform/api'
import { useAppStore } from '@renderer/store'
import { messagesOf } from '@renderer/store/other-work'
import type { ChapterParallelDocument, ChapterRecord } from '@shared/chapters/types'
import type { SkillScanEntry } from '@shared/skills/types'
import { isAutomaticStoryboardSkillId } from '@shared/storyboard/split-profiles'
import type { StoryboardSoftCheckIssue } from '@shared/storyboard/types'
import { errorMessage } from '@shared/values'
import { useMessage } from 'naive-ui'
import { runScriptSplitBatch } from './batch'
import type { SplitConfigConfirmPayload } from './dialog/confirm'
import { configOpening } from './dialog/opening'
import { isScreenplayWorkflow } from './dialog/skills'
import { convertToDirectorScript, type DirectorScriptChoices } from './director-script'
import { runDirectorScriptBatch } from './director-script-batch'
import type { AskToContinue } from './kept-run'
import { useScriptSplit } from './use-script-split'
import { useScreenplayWorkflowEntry } from './workflow/use-screenplay-workflow'

export function useStoryboardEntries() {
  const store = useAppStore()
  const message = useMessage()
  const confirm = useConfirm()
  const { runScriptSplitForChapter, repairStoryboardSegment } = useScriptSplit()
  const { handleScreenplayWorkflowConfirm } = useScreenplayWorkflowEntry()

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
    } else if (config.targetMode === 'current')
      void runScriptSplitForChapter(first, skill, modelKey, { ...choices, askToContinue })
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

  async function findSkillOf({ skillId }: ChapterParallelDocument): Promise<SkillScanEntry | undefined> {
    const scan = await platformApi.scanProjectSkills(store.selectedProjectId)
    const skill = scan.success ? scan.skills.find(({ id }) => id === skillId) : undefined
    if (!skill) message.error('当前项目未找到该分镜使用的技能，请先同步技能。')
    return skill
  }

  /** Checks the open storyboard again, or repairs one finding of its check. */
  async function handleStoryboardSoftCheck(repairIssue?: StoryboardSoftCheckIssue): Promise<void> {
    store.flushEditorContent()
    const { selectedChapterParallelDocument: document, selectedChapter: chapter } = store
    if (!chapter || !document?.storyboardOptions || !isAutomaticStoryboardSkillId(document.skillId)) return
    const skill = await findSkillOf(document)
    if (!skill) return
    await runScriptSplitForChapter(chapter, skill, document.modelKey || store.appSettings.model, {
      softCheckDocument: document,
      repairIssue,
      storyboardOptions: document.storyboardOptions,
    })
  }

  /** Makes one video segment of the open storyboard anew. */
  async function handleStoryboardSegmentRepair(videoNumber: number, instruction = ''): Promise<void> {
    store.flushEditorContent()
    const { selectedChapterParallelDocument: document, selectedChapter: chapter } = store
    if (!chapter || !document?.storyboardOptions) return
    const skill = await findSkillOf(document)
    if (skill) await repairStoryboardSegment(chapter, skill, document, videoNumber, instruction)
  }

  return {
    handleSplitConfigConfirm,
    handleDirectorConfigConfirm,
    handleStoryboardSoftCheck,
    handleStoryboardSegmentRepair,
  }
}

import { openLongTextJob } from '@renderer/long-text-decomposition/client'
import { longTextPhaseLabel } from '@renderer/long-text-decomposition/labels'
import { platformApi } from '@renderer/platform/api'
import { cardScansOf, selectedCardIdsOf } from '@shared/adaptation/card-passes'
import { buildAdaptationFusionImport } from '@shared/adaptation/fusion-import'
import { isRetainedPlotCard } from '@shared/adaptation/run'
import { validateAdaptationRun } from '@shared/adaptation/run-reminders'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { errorMessage } from '@shared/values'
import { computed, onScopeDispose, ref } from 'vue'
import { withToneVersion } from '../edits/stage-edits'
import { withConfirmedCards } from '../steps/cards'
import { withConfirmedCharacters } from '../steps/characters'
import { cloudFieldsRemoved } from '../steps/cloud-copy'
import { stageStatusOf } from '../steps/stage-states'
import { isOtherLead, withConfirmedStages, withLead } from '../steps/stages'
import { downloadAssetPackage, uploadRun } from './asset-package'
import { createBackgroundEngine } from './background/background-engine'
import type { BackgroundStep } from './background/job-request'
import {
  awaitProjectOf,
  carryTone,
  createAdaptedProject,
  findAdaptedProject,
  findPreparedProject,
  isUntouched,
} from './fusion-entry'
import { saveAdaptationDocuments } from './knowledge-documents'
import { readEarlierRuns, readRun } from './load-run'
import { withPresentRun } from './project-changes'
import { createAdaptationSession } from './session'
import { startRun } from './start-run'
import type { AdaptationDriver, AdaptationMessages } from './types'

const JOB_RUNNING = '当前后台任务仍在运行，请先在任务详情中暂停或取消。'

/** Called in the page's setup, once for each work that it shows. */
export function useAdaptationDeconstruction(referenceWorkId: string, messages: AdaptationMessages): AdaptationDriver {
  const session = createAdaptationSession(referenceWorkId, messages)
  const { store, run, error, isWorking, changeAndSave } = session
  const openCardId = ref('')
  const cloudUploading = ref(false)
  let isLoaded = false

  const saveKnowledgeDocuments = () => run.value && saveAdaptationDocuments(run.value)

  const background = createBackgroundEngine(session, saveKnowledgeDocuments)
  const { job, isBusy } = background

  onScopeDispose(platformApi.onAdaptationRunSaved(session.keepUp))

  const loading = computed(
    () => isWorking.value || isBusy.value || background.isTaking.value || background.isStarting.value,
  )

  /** Runs made before there were background jobs are finished in the page. */
  async function runStep(step: BackgroundStep): Promise<void> {
    if (!run.value) return
    if (run.value.engine) return background.start(step)
    const { runLocalStep } = await import('./local/local-engine')
    await runLocalStep(session, step)
  }

  /** What a running step works on must not be changed under it. */
  function isFree(): boolean {
    if (loading.value) error.value = JOB_RUNNING
    return !loading.value
  }

  async function show(found?: AdaptationRun): Promise<void> {
    run.value = found
    if (found?.engine) await background.findJob()
    else if (found) {
      const { openLocalRun } = await import('./local/local-engine')
      await openLocalRun(session)
    }
  }

  async function load(): Promise<void> {
    if (isLoaded) return
    await show(await readRun(session))
    isLoaded = true
  }

  async function openEarlierRun(runId: string): Promise<void> {
    if (!isFree()) return
    const found = await readRun(session, runId)
    if (!found || !isFree()) return
    error.value = ''
    session.sourceStale.value = false
    run.value = found
    await session.persist()
    await show(run.value)
  }

  const driver: AdaptationDriver = {
    run,
    referenceWork: session.referenceWork,
    selectedCards: computed(() => run.value?.plotCards.filter(isRetainedPlotCard) ?? []),
    sourceText: session.sourceText,
    backgroundJob: job,
    loading,
    cloudUploading,
    progress: computed(() => {
      if (!job.value || !isBusy.value) return session.progress.value
      const { phase, counts } = job.value
      return `${longTextPhaseLabel(phase)} · 已保存 ${counts.saved}/${counts.total} 个已计划单元`
    }),
    error,
    sourceStale: session.sourceStale,
    openCardId,

    load,
    openBackgroundTask: () => run.value?.longTextJobId && openLongTextJob(run.value.longTextJobId),
    updateRun(edit) {
      void changeAndSave((held) => {
        const edited = edit(held)
        return held.engine ? { ...edited, longTextEditRevision: (held.longTextEditRevision ?? 0) + 1 } : edited
      })
    },
    saveKnowledgeDocuments,
    validateRun: () => (run.value ? validateAdaptationRun(run.value) : []),

    async start(leadName) {
      if (loading.value) return
      await startRun(session, leadName)
      await background.synchronize()
    },
    async startNewRun(leadName) {
      if (isFree()) await driver.start(leadName)
    },
    readEarlierRuns: () => readEarlierRuns(session),
    openEarlierRun: (runId) => openEarlierRun(runId).catch(session.report),
    async confirmLead(selection) {
      if (!run.value) return
      if (!selection.name.trim()) {
        error.value = '请输入主角名字后再继续。'
        return
      }
      if (!isFree()) return
      const led = withLead(run.value, selection)
      run.value = isOtherLead(run.value, selection) ? cloudFieldsRemoved(led) : led
      await session.persist().catch(session.report)
      await runStep({ task: 'stages' })
    },
    generateToneProfile: () => runStep({ task: 'tone' }),
    regenerateStage: (targetId) => runStep({ task: 'stages', targetId }),
    async confirmStages(stages) {
      if (!run.value || !isFree()) return
      await changeAndSave((held) => withConfirmedStages(held, stages))
      await driver.generatePlotCards()
    },

    async generatePlotCards({ onlyGaps = false } = {}) {
      if (!run.value || loading.value) return
      if (cardScansOf(run.value, onlyGaps).length > 0) return runStep({ task: 'cards', onlyGaps })
      messages.info('当前没有需要补拆的主角剧情卡缺口。')
    },
    fillPlotCardGaps: () => driver.generatePlotCards({ onlyGaps: true }),
    regenerateCard: (targetId) => runStep({ task: 'cards', targetId }),
    async confirmCards(cards) {
      if (!run.value) return
      const startsCharacters = run.value.characters.length === 0 && !loading.value
      await changeAndSave((held) => withConfirmedCards(held, cards, startsCharacters))
      const { plotCards, selectedCardIds } = run.value
      const payload = { kind: 'user-confirmed', cards: plotCards, selectedCardIds }
      await session.checkpoint('plot-cards', payload).catch(session.report)
      saveKnowledgeDocuments()
      if (startsCharacters) {
        messages.success('剧情卡已确认；角色与人物关系正在后台自动整理，不会阻塞进入 Fusion。')
        void runStep({ task: 'characters', isAutomatic: true })
      } else messages.success('剧情卡已确认；现有人物关系已保留，可在完成页按需重新分析。')
    },
    generateCharacters: () => runStep({ task: 'characters' }),
    async confirmCharacters(characters, { silent = false } = {}) {
      if (!run.value) return
      await changeAndSave((held) => withConfirmedCharacters(held, characters))
      saveKnowledgeDocuments()
      if (!silent) messages.success('80 集改编拆书完成，所有未舍弃卡片都已进入最终选择池。')
    },

    async confirmTone() {
      driver.updateRun((held) => ({ ...held, toneProfile: withToneVersion(held.toneProfile, 'confirmed') }))
      saveKnowledgeDocuments()
      if (run.value) await carryTone(store, run.value)
    },

    findFusionProject: async () => run.value && findAdaptedProject(store, run.value),
    async takeToProject(projectId, part = 'copied') {
      const { useFusionBoard } = await import('@renderer/fusion/use-fusion-board')
      const { characters = [] } = run.value ?? {}
      // What was decided after the people were confirmed is still to be carried out.
      const isOpen = characters.some(({ userDecision }) => userDecision === 'merge')
      if (isOpen && run.value && stageStatusOf(run.value, 'characters') === 'confirmed')
        await driver.confirmCharacters(characters, { silent: true })
      const { value: present } = run
      if (!present) return
      const history = part !== 'kept'
      useFusionBoard().updateState((board) => withPresentRun(board, present, part).board, { projectId, history })
      if (part !== 'copied') return
      driver.updateRun((held) => ({ ...held, fusionImport: buildAdaptationFusionImport(held) }))
      saveKnowledgeDocuments()
    },
    async findTouchedProject() {
      if (!run.value || !(await awaitProjectOf(store, run.value)) || !run.value) return undefined
      const prepared = findPreparedProject(store, run.value)
      return prepared && !isUntouched(store, prepared) ? prepared : undefined
    },
    async enterFusion({ joins = false } = {}) {
      const isOpen = run.value?.characters.some(({ userDecision }) =>
        ['pending', 'merge', 'omit'].includes(userDecision),
      )
      if (run.value && isOpen) await driver.confirmCharacters(run.value.characters, { silent: true })
      if (!run.value || !(await awaitProjectOf(store, run.value)) || !run.value) return
      const held = { ...run.value, selectedCardIds: selectedCardIdsOf(run.value.plotCards) }
      const reminders = validateAdaptationRun(held)
      if (reminders.length > 0) messages.info(`当前有 ${reminders.length} 条结构提醒，已随资产保留，不影响继续编排。`)
      if (held.selectedCardIds.length === 0) {
        messages.warning('请至少选择一张剧情卡再进入融合开书。')
        return
      }
      saveKnowledgeDocuments()
      run.value = createAdaptedProject(store, held, {
        sourceFileName: session.referenceWork.value?.fileName,
        joins,
      })
      void session.persist().catch(session.report)
      messages.success(joins ? '剧情卡和角色已放进这个项目。' : '已创建 80 集融合开书项目。')
    },
    exportAssetPackage() {
      if (run.value) messages.success(`已导出到“下载”文件夹：${downloadAssetPackage(run.value)}`)
    },
    async uploadToCloud() {
      if (cloudUploading.value) return
      cloudUploading.value = true
      try {
        await uploadRun(session)
      } catch (cause) {
        messages.error(errorMessage(cause, '上传云端改编资产包失败'))
      } finally {
        cloudUploading.value = false
      }
    },
  }
  return driver
}

// The last thing that each way to open a work does: hand the project to the store, and say so.
import { type AiAnswer, flawOf } from '@renderer/ai/client'
import type { AppStore } from '@renderer/store'
import { buildOpeningDrafts } from '@shared/knowledge/opening-drafts'
import type { AiRunRecord } from '@shared/knowledge/types'
import { formatUsedKnowledge, sourcesIn } from '@shared/knowledge/used-knowledge'
import { createProjectWorkspaceSeed } from '@shared/opening/blank-seed'
import { createProjectWorkspaceSeedFromStoryOpening } from '@shared/opening/opening-seed'
import { describeOpenEnds } from '@shared/opening/references'
import type { ProjectWorkspaceSeed, StoryOpeningResult } from '@shared/opening/types'
import type { Ref } from 'vue'
import type { ConfirmedStage } from './drama-patches'
import { buildWizardValues, describeChosenSpecs, type WizardForm } from './form'
import { buildLocalShortDramaOpeningResult, findIncompleteStages } from './local-drama-opening'
import { NO_REFERENCES, referenceAssetLabel } from './opening-context'
import type { WizardMessages } from './use-wizard-ai'

const NO_KNOWLEDGE_USED = '本次未使用拆书参考资产'

const CUT_OPENING = 'AI 的回答没有写完，项目只包含已收到的部分；可以在“开书资料”里补齐。'

const DRAMA_OPENED = '协同开书完成，项目已创建'
const PARTLY_TAKEN = '里确认过的内容可能没有全部整理进项目；草案全文在“开书资料”里，可以据此补齐。'

export type ProjectCreation = ReturnType<typeof createProjectCreation>

export function createProjectCreation(form: Ref<WizardForm>, store: AppStore, message: WizardMessages) {
  const referenceLabel = () => referenceAssetLabel(form.value, store.referenceWorks)

  function formatOpeningKnowledgeNotice({ usedKnowledge }: AiRunRecord): string {
    const sources = formatUsedKnowledge(sourcesIn(usedKnowledge)) || referenceLabel()
    return sources === NO_REFERENCES ? NO_KNOWLEDGE_USED : `本次使用知识来源：${sources}`
  }

  /** A warning takes the place of the notice when the project lacks something of its opening. */
  function create(seed: ProjectWorkspaceSeed, notice: string, warning = ''): void {
    const projectId = store.createProjectWorkspace(seed)
    store.upsertProjectConstraint({ title: '短剧规格', content: describeChosenSpecs(form.value) }, projectId)
    if (!store.hasLoadedWorkspace)
      message.warning('项目已打开，但本地数据读取失败，其中的内容不会保存', { duration: 6000 })
    else if (warning) message.warning(warning)
    else message.success(notice)
  }

  function prepare(id: string, result: StoryOpeningResult) {
    const values = buildWizardValues(form.value)
    const { seed, openEnds } = createProjectWorkspaceSeedFromStoryOpening(values, result)
    const open = describeOpenEnds(openEnds, values.projectKind)
    return { seed: { ...seed, project: { ...seed.project, id } }, open: open && `${open}。` }
  }

  return {
    /** Keeps what the project doesn't take word for word. */
    fileDrafts(projectId: string, stages: readonly ConfirmedStage[]): void {
      const drafts = buildOpeningDrafts(projectId, stages)
      if (drafts.length === 0) return
      store.mergeKnowledgeDocuments(drafts)
      message.info(`${drafts.length} 份开书草案保存在“故事状态”的知识文档里。`)
    },
    createBlank(): void {
      const seed = createProjectWorkspaceSeed(buildWizardValues(form.value))
      create(seed, `空白项目已创建；${NO_KNOWLEDGE_USED}`)
    },
    createFromAnswer(projectId: string, { result, meta }: AiAnswer<StoryOpeningResult>, headline: string): void {
      const { seed, open } = prepare(projectId, result)
      const notice = `${headline}；${formatOpeningKnowledgeNotice(meta)}`
      const warning = result.truncated ? CUT_OPENING : (flawOf(result) ?? (open && `${headline}。${open}`))
      create({ ...seed, aiRuns: [meta] }, notice, warning)
    },
    /** False when stages may have settled more than the project got. */
    createFromDramaStages(projectId: string, stages: readonly ConfirmedStage[]): boolean {
      const result = buildLocalShortDramaOpeningResult(stages, form.value, referenceLabel())
      const { seed, open } = prepare(projectId, result)
      const incomplete = findIncompleteStages(stages, result).map(({ title }) => `「${title}」`)
      const lack = incomplete.length > 0 ? `${incomplete.join('')}${PARTLY_TAKEN}` : ''
      const warning = open + lack && `${DRAMA_OPENED}。${open}${lack}`
      create(seed, `${DRAMA_OPENED}；已使用本地快速整理，未额外调用最终 AI。`, warning)
      return !lack
    },
  }
}

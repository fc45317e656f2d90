// The last thing that each way to open a work does: hand the project to the store, and say so.
import type { AiAnswer } from '@renderer/ai/client'
import { showUntilRead } from '@renderer/ai/lasting-message'
import type { AppStore } from '@renderer/store'
import type { AiRunRecord } from '@shared/knowledge/types'
import { formatUsedKnowledge } from '@shared/knowledge/used-knowledge'
import { createProjectWorkspaceSeed } from '@shared/opening/blank-seed'
import { createProjectWorkspaceSeedFromStoryOpening } from '@shared/opening/opening-seed'
import type { ProjectWorkspaceSeed, StoryOpeningResult } from '@shared/opening/types'
import type { Ref } from 'vue'
import { buildWizardValues, type WizardForm } from './form'
import { buildLocalShortDramaOpeningResult, type ConfirmedStage } from './local-drama-opening'
import { NO_REFERENCES, referenceAssetLabel } from './opening-context'
import type { WizardMessages } from './use-wizard-ai'

const NO_KNOWLEDGE_USED = '本次未使用拆书参考资产'

const CUT_OPENING = 'AI 的回答没有写完，项目只包含已收到的部分；可以在流程文件里补齐开书资料。'

export type ProjectCreation = ReturnType<typeof createProjectCreation>

export function createProjectCreation(form: Ref<WizardForm>, store: AppStore, message: WizardMessages) {
  const referenceLabel = () => referenceAssetLabel(form.value, store.referenceWorks)

  function formatOpeningKnowledgeNotice({ usedKnowledge }: AiRunRecord): string {
    const sources = formatUsedKnowledge(usedKnowledge) || referenceLabel()
    return sources === NO_REFERENCES ? NO_KNOWLEDGE_USED : `本次使用知识来源：${sources}`
  }

  function create(seed: ProjectWorkspaceSeed, notice: string, isWhole = true): void {
    store.createProjectWorkspace(seed)
    if (!store.hasLoadedWorkspace)
      message.warning('项目已打开，但本地数据读取失败，其中的内容不会保存', { duration: 6000 })
    else if (isWhole) message.success(notice)
    else showUntilRead((lasting) => message.warning(notice, lasting))
  }

  function seedOf(id: string, result: StoryOpeningResult): ProjectWorkspaceSeed {
    const seed = createProjectWorkspaceSeedFromStoryOpening(buildWizardValues(form.value), result)
    return { ...seed, project: { ...seed.project, id } }
  }

  return {
    createBlank(): void {
      create(createProjectWorkspaceSeed(buildWizardValues(form.value)), `空白项目已创建；${NO_KNOWLEDGE_USED}`)
    },
    createFromAnswer(projectId: string, { result, meta }: AiAnswer<StoryOpeningResult>, headline: string): void {
      const seed = { ...seedOf(projectId, result), aiRuns: [meta] }
      if (result.truncated) create(seed, CUT_OPENING, false)
      else create(seed, `${headline}；${formatOpeningKnowledgeNotice(meta)}`)
    },
    createFromDramaStages(projectId: string, stages: readonly ConfirmedStage[]): void {
      const result = buildLocalShortDramaOpeningResult(stages, form.value, referenceLabel())
      create(seedOf(projectId, result), '协同开书完成，项目已创建；已使用本地快速整理，未额外调用最终 AI。')
    },
  }
}

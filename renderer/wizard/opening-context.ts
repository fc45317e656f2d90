// What the wizard tells the AI about the work to be opened.

import type { AiRequest } from '@renderer/ai/client'
import { buildSelectedReferenceWorksPayload } from '@renderer/ai/context/references'
import type { OpeningContext, WholeOpeningKind } from '@shared/ai/tasks/opening'
import type { ReferenceWork } from '@shared/knowledge/types'
import { OPENING_FLOWS, type OpeningFlowType, openingFlowTypeOf } from '@shared/opening/flows'
import { buildWizardValues, type WizardForm } from './form'

export const NO_REFERENCES = '未选择'

const QUICK_REQUESTS: Record<OpeningFlowType, string> = {
  'short-drama':
    '请按微短剧剧本全流程快速自动开书，先根据题材、平台、受众、集数、单集时长和制作约束选择首集开场引擎、核心阻力、情绪回报颗粒和集数策略，再生成创作方案、角色/阻力档案、前期分集集纲和剧本格式规则。',
  short: '请按短篇全流程快速自动开书，生成短篇核心框架、反转线索、小节大纲和流程文件。',
  long: '请按长篇全流程快速自动开书，生成核心设定、人物关系、卷纲、前 10 章细纲和流程文件。',
}

function selectedWorks(form: WizardForm, library: readonly ReferenceWork[]) {
  return buildSelectedReferenceWorksPayload(buildWizardValues(form).selectedReferenceWorkIds ?? [], library)
}

export function referenceAssetLabel(form: WizardForm, library: readonly ReferenceWork[]): string {
  const labels = selectedWorks(form, library).map(
    ({ title, referenceRole }) => `${referenceRole === 'main-style' ? '主文风' : '桥段池'}《${title}》`,
  )
  return labels.join('、') || NO_REFERENCES
}

/** `projectId` is the id that the project will have, so that its runs are found under it. */
export function buildOpeningContext(
  form: WizardForm,
  projectId: string,
  library: readonly ReferenceWork[],
): OpeningContext {
  const { title, genre, projectKind, novelLength, premise } = buildWizardValues(form)
  const flowType = openingFlowTypeOf(form)
  return {
    projectId,
    projectTitle: title,
    projectGenre: genre,
    projectKind,
    projectNovelLength: novelLength,
    projectPremise: premise,
    flowType,
    dramaAudience: form.dramaAudience,
    dramaTone: form.dramaTone,
    dramaEnding: form.dramaEnding,
    dramaEpisodeCount: form.dramaEpisodeCount,
    dramaPlatform: form.dramaPlatform,
    dramaEpisodeDuration: form.dramaEpisodeDuration,
    dramaProductionScale: form.dramaProductionScale,
    dramaMode: form.dramaMode,
    dramaLanguage: form.dramaLanguage,
    openingExecutionMode: form.generationMode,
    forcedSkillIds: [OPENING_FLOWS[flowType].skillId],
    selectedReferenceWorks: selectedWorks(form, library),
  }
}

export function buildQuickOpeningRequest(
  form: WizardForm,
  projectId: string,
  library: readonly ReferenceWork[],
): AiRequest<WholeOpeningKind> {
  const flowType = openingFlowTypeOf(form)
  return {
    task: OPENING_FLOWS[flowType].quickTask,
    context: { ...buildOpeningContext(form, projectId, library), userPrompt: QUICK_REQUESTS[flowType] },
    failureText: '快速自动开书失败',
  }
}

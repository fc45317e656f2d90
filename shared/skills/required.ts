// Holds a task to the skills that it requires, before the run and after it.
import { isScriptSplitTask } from '@shared/ai/task-kinds'
import type { AgentToolCall } from '@shared/ai/tools'
import { recordList, scalarText } from '@shared/values'
import { requiredSkillIds } from './policy'
import { calledSkillId, isSuccessfulSkillLoad } from './tool-calls'
import type { SkillDefinition, SkillTask } from './types'

type Catalogue = readonly SkillDefinition[]

/** The skill that the agent's tools may open for this task, switched on or not. */
export function resolveTaskSkill(catalogue: Catalogue, request: SkillTask, id: string): SkillDefinition | undefined {
  const skill = catalogue.find((entry) => entry.id === id)
  if (!isScriptSplitTask(request.task)) return skill
  const required = requiredSkillIds(request)
  return required.length === 1 && required[0] === id && skill?.scope === 'cloud' ? skill : undefined
}

export function assertScriptSplitUsesAuthorizedCloudSkill(catalogue: Catalogue, request: SkillTask): void {
  if (!isScriptSplitTask(request.task)) return
  const [id, ...others] = requiredSkillIds(request)
  if (!id || others.length) throw new Error('剧本拆分只能选择一个主云端 Skill；表演风格等按钮只是附加要求。')
  if (!resolveTaskSkill(catalogue, request, id)) {
    throw new Error('所选 Skill 不可用，剧本拆分仅允许调用当前应用可用的 Skill。')
  }
}

export function assertRequiredSkillsAvailable(catalogue: Catalogue, request: SkillTask): void {
  const { projectSkills } = request.context
  const enabledIds = recordList(projectSkills)
    .filter((entry) => entry.enabled !== false)
    .map((entry) => scalarText(entry.id))
  for (const id of requiredSkillIds(request)) {
    const skill = catalogue.find((entry) => entry.id === id)
    if (!skill) throw new Error(`必需 Skill 尚未安装或已被云端取消授权：${id}`)
    // Some pages send no list at all; that switches nothing off.
    if (Array.isArray(projectSkills) && !enabledIds.includes(id))
      throw new Error(`必需 Skill 尚未在当前项目启用：${id}`)
    if (skill.compatibility === 'external-only') {
      const note = skill.compatibilityNote && `（${skill.compatibilityNote}）`
      throw new Error(`必需 Skill 与当前 Agent Runtime 不兼容：${id}${note}`)
    }
  }
}

export function buildRequiredSkillRules(request: SkillTask): string {
  const ids = requiredSkillIds(request)
  if (!ids.length) return ''
  return [
    '',
    '## 本次任务的必需 Skill',
    '',
    ...ids.map((id) => `- 你必须先显式调用 \`skill_load({ skill_id: "${id}" })\`，成功后才能产出最终答案。`),
    '- 仅在确有需要时继续调用 skill_glob / skill_read_reference。',
    '- 如果无法成功加载任一必需 Skill，请明确报告失败，不要凭常识伪装成已使用。',
  ].join('\n')
}

/** Those that the request has not `sent` itself, the run must have loaded before any other call. */
export function assertRequiredSkillsLoaded(
  request: SkillTask,
  toolCalls: readonly AgentToolCall[],
  sent: readonly string[],
): void {
  const firstOther = toolCalls.findIndex((call) => !isSuccessfulSkillLoad(call))
  const loaded = (firstOther < 0 ? toolCalls : toolCalls.slice(0, firstOther)).map(calledSkillId).concat(sent)
  const missing = requiredSkillIds(request).filter((id) => !loaded.includes(id))
  if (missing.length) throw new Error(`当前模型未在任务开始时按要求加载 ${missing.join('、')}，本次结果未被接受。`)
}

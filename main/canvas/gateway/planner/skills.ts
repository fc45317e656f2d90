import { asRecord, asText, errorMessage, isOneOf } from '@shared/values'
import { answerFailure, writeJson } from '../answers'
import type { GatewayExchange } from '../exchange'
import {
  listCallableManagedCodexCloudSkills,
  resolveManagedCodexSelectedCloudSkill,
  SKILL_PROFILES,
} from './cloud-skills'

const MAX_REQUEST_BYTES = 4096

export async function answerInstructions({ gateway, projectId, body, response }: GatewayExchange): Promise<void> {
  try {
    const { skillRef, profile } = asRecord(await body.json(MAX_REQUEST_BYTES))
    const reference = asText(skillRef)
    if (!reference.startsWith('cloud:') || !isOneOf(profile, SKILL_PROFILES)) throw new Error('SKILL_REQUEST_INVALID')
    const { cloudSkills } = gateway.options
    const skill = await resolveManagedCodexSelectedCloudSkill(projectId, reference, cloudSkills, profile)
    if (!skill) throw new Error('SKILL_REQUEST_INVALID')
    const { skillRef: id, name, version, checksum, instructions } = skill
    writeJson(response, 200, { id, name, version, checksum, instructions })
  } catch {
    writeJson(response, 409, { error: '云技能授权、版本或内容校验失败，请刷新技能列表后重试。' })
  }
}

function answerSkillFailure(exchange: GatewayExchange, error: unknown): void {
  const isProjectMissing = errorMessage(error) === 'MANAGED_CODEX_PROJECT_REQUIRED'
  answerFailure(exchange, 'managed codex skills', error, {
    fallbackMessage: '砚舟画布 Agent 云端技能加载失败。',
    ...(isProjectMissing
      ? { fallbackCode: 'CANVAS_MANAGED_CODEX_INPUT_REJECTED', message: '当前画布没有关联项目。', status: 400 }
      : {
          fallbackCode: 'CANVAS_MANAGED_CODEX_SKILLS_UNAVAILABLE',
          message: '当前无法加载已开启的云端技能，请稍后重试。',
          status: 503,
        }),
  })
}

/** The planner may also use the canvas's own skills. The canvas asks for those of the cloud to make its list. */
export async function answerSkills(exchange: GatewayExchange): Promise<void> {
  const { gateway, projectId, url, response } = exchange
  const { cloudSkills, listUnifiedCanvasSkills } = gateway.options
  const isForPlanner = url.pathname === '/api/v2/vq/codex/skills'
  try {
    if (!projectId) throw new Error('MANAGED_CODEX_PROJECT_REQUIRED')
    const skills = await (isForPlanner
      ? listUnifiedCanvasSkills()
      : listCallableManagedCodexCloudSkills(projectId, cloudSkills))
    writeJson(response, 200, { success: true, skills })
  } catch (error) {
    answerSkillFailure(exchange, error)
  }
}

import { sha256Of } from '@main/support/file-digests'
import type { CloudSkillStateItem } from '@shared/skills/types'
import type { CanvasGatewayOptions } from '../options'

type CloudSkills = CanvasGatewayOptions['cloudSkills']

const SLUG_PREFIX = 'vq-cloud-'
const SLUG = /^vq-cloud-[\da-f]{48}$/
const CLOUD_PREFIX = 'cloud:'

/** What one skill is used for: to talk, or to plan work on the canvas. */
export const SKILL_PROFILES = ['canvas-chat', 'canvas-plan'] as const
type SkillProfile = (typeof SKILL_PROFILES)[number]

const cloudSkillSlug = (skillId: string) => SLUG_PREFIX + sha256Of(skillId).slice(0, 48)

/** Why the skill cannot be used now; empty when it can. */
function obstacleOf({ status, compatibility }: CloudSkillStateItem, isCloudReachable: boolean): string {
  if (!isCloudReachable) return '云端暂不可用，请联网后重试'
  if (compatibility === 'incompatible') return '技能所需运行能力不受支持'
  if (status === 'unauthorized' || status === 'disabled') return '技能已停用或授权已撤销'
  return status === 'ready' ? '' : '技能安装或内容校验失败，请重试'
}

/** Without the cloud they are still listed, but none can be called. */
export async function listCallableManagedCodexCloudSkills(projectId: string, cloudSkills: CloudSkills) {
  if (!projectId) throw new Error('MANAGED_CODEX_PROJECT_REQUIRED')
  const synced = await cloudSkills.syncCloudSkills().catch(() => undefined)
  const items = synced ?? (await cloudSkills.readCloudSkillState())
  const entries = items.map((item) => {
    const { skillId, name, summary, version, contentVersion, status, referencesCount = 0 } = item
    const reason = obstacleOf(item, synced !== undefined)
    return {
      id: skillId,
      skillRef: CLOUD_PREFIX + skillId,
      slug: cloudSkillSlug(skillId),
      name,
      description: summary,
      version: contentVersion || version,
      installStatus: status,
      available: !reason,
      reason,
      source: 'official',
      origin: 'cloud',
      openness: 'closed',
      readOnly: true,
      fileCount: referencesCount + 1,
    }
  })
  return entries.sort((a, b) => a.name.localeCompare(b.name, 'zh-CN'))
}

/** Loads the skill that the canvas names by its id or its slug; nothing when it names none. */
export async function resolveManagedCodexSelectedCloudSkill(
  projectId: string,
  skillRef: string,
  cloudSkills: CloudSkills,
  profile: SkillProfile = 'canvas-plan',
) {
  if (!skillRef) return undefined
  if (!projectId) throw new Error('MANAGED_CODEX_PROJECT_REQUIRED')

  async function findId(): Promise<string | undefined> {
    if (!SLUG.test(skillRef)) return skillRef.replace(CLOUD_PREFIX, '')
    const items = await cloudSkills.readCloudSkillState()
    return items.find(({ skillId }) => cloudSkillSlug(skillId) === skillRef)?.skillId
  }

  try {
    const id = await findId()
    if (!id) throw new Error(`No skill has the slug ${skillRef}`)
    const task = {
      task: 'global-assistant',
      context: { projectId },
      skillExecutionPolicy: { mode: 'required' as const, requiredSkillIds: [id] },
    }
    const { definition, instructions, state } = await cloudSkills.resolveCloudSkillForInvocation(id, task, profile)
    const { name, version } = definition
    return { id, skillRef: CLOUD_PREFIX + id, name, version, checksum: state.checksum, instructions }
  } catch (cause) {
    throw new Error('MANAGED_CODEX_SKILL_NOT_AVAILABLE', { cause })
  }
}

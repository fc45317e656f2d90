import type { HostChannels } from '@main/channels/types'
import { stripSkillFrontmatter } from '@shared/skills/frontmatter'
import type { SkillContextEntry, SkillDefinition, SkillScanEntry } from '@shared/skills/types'
import { STORYBOARD_OPTIONS_CONTRACT } from '@shared/storyboard/catalog'
import { dropUndefined, errorMessage, trimmedText } from '@shared/values'
import { syncWithinLimit } from './cloud/limited-sync'
import type { CloudSkillService } from './cloud/service'
import type { SkillRegistry } from './registry'

function toScanEntry(skill: SkillDefinition): SkillScanEntry {
  const { manifest, cloud } = skill
  return dropUndefined<SkillScanEntry>({
    wuxiIntegrationVersion: skill.wuxiIntegrationVersion,
    id: skill.id,
    name: skill.name,
    version: skill.version,
    path: skill.path,
    scope: skill.scope,
    description: skill.description,
    category: manifest.category,
    compatibility: skill.compatibility,
    compatibilityNote: skill.compatibilityNote,
    source: '',
    referencesCount: skill.referencesCount,
    enabled: skill.enabled,
    required: manifest.required,
    family: manifest.family,
    invocationMode: manifest.invocationMode,
    tasks: manifest.tasks,
    stageIds: manifest.stages,
    cloudVersion: cloud?.version,
    cloudChannel: cloud?.channel,
    cloudInstallStatus: cloud?.installStatus,
  })
}

function toContextEntry({ id, name, description, content }: SkillDefinition): SkillContextEntry {
  return { id, name, description, content: stripSkillFrontmatter(content).trim() }
}

type CloudSkills = Pick<CloudSkillService, 'syncCloudSkills' | 'readCloudSkillState'>

async function listCloudSkills(cloud: CloudSkills) {
  const readStored = () => cloud.readCloudSkillState().catch(() => [])
  try {
    // Before the first sync has ended, there is nothing else to show.
    const hasCopy = (await readStored()).length > 0
    return { items: await (hasCopy ? syncWithinLimit(cloud) : cloud.syncCloudSkills()) }
  } catch (error) {
    const stored = await readStored()
    const warning = errorMessage(error, '云 Skill 同步失败，已使用本机缓存。')
    return { items: stored.filter(({ status }) => status !== 'unauthorized'), warning }
  }
}

export function registerSkillChannels(channels: HostChannels, registry: SkillRegistry, cloud: CloudSkills): void {
  async function freshSkills(projectId: string) {
    await registry.refreshRegistry(projectId)
    return registry.getAllSkills(projectId)
  }

  channels.handle('scanProjectSkills', async (request) => {
    const projectId = trimmedText(request)
    const listed = await listCloudSkills(cloud)
    const cloudSkills = listed.items.map((item) => ({ ...item, version: item.contentVersion }))
    let { warning } = listed
    try {
      await registry.refreshRegistry(projectId)
    } catch (error) {
      warning = errorMessage(error) || '云 Skill 同步失败，已使用本地缓存。'
      await registry.refreshRegistry(projectId).catch(() => undefined)
    }
    const skills = registry.getAllSkills(projectId).map(toScanEntry)
    return { success: true, skills, storyboardOptionsContract: STORYBOARD_OPTIONS_CONTRACT, cloudSkills, warning }
  })

  channels.handle('updateRemoteProjectSkills', async (request) => ({
    success: true,
    updatedSkillIds: [],
    skills: (await freshSkills(trimmedText(request))).map(toScanEntry),
    message: '远程技能 Git 更新已暂停，仅使用项目自带 skills。',
  }))

  channels.handle('importProjectSkillsPackage', async (request) => {
    await registry.refreshRegistry(trimmedText(request))
    const message = '外部 Skill 导入已暂停，仅使用项目自带 skills。'
    return { success: true, canceled: true, importedSkillIds: [], message }
  })

  channels.handle('getProjectSkillsContext', async (request) => {
    const projectId = trimmedText(request)
    const skills = projectId ? await freshSkills(projectId).catch(() => []) : []
    return { success: true, skills: skills.map(toContextEntry) }
  })
}

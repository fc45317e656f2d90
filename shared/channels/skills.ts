import type { CloudSkillScanEntry, SkillContextEntry, SkillScanEntry } from '@shared/skills/types'
import { request } from './define'

/** Without a project, the built-in skills are meant. */
type ProjectId = string | undefined

interface SkillScan {
  skills: SkillScanEntry[]
  /** A page refuses storyboard work when its own contract differs. */
  storyboardOptionsContract: string
  cloudSkills: CloudSkillScanEntry[]
  /** The cloud or the folders could not be read, and the lists are the last ones known. */
  warning?: string
}

export const skillsRequests = {
  scanProjectSkills: request<ProjectId, SkillScan>('plotvane:project-skills-scan', '扫描项目 Skill 失败'),
  updateRemoteProjectSkills: request<
    ProjectId,
    { updatedSkillIds: string[]; skills: SkillScanEntry[]; message: string }
  >('plotvane:project-skills-update-remote', '更新项目 Skill 失败'),
  importProjectSkillsPackage: request<ProjectId, { importedSkillIds: string[]; message: string }>(
    'plotvane:project-skills-import',
    '导入项目 Skill 失败',
  ),
  getProjectSkillsContext: request<ProjectId, { skills: SkillContextEntry[] }>(
    'plotvane:project-skills-context',
    '读取项目 Skill 失败',
  ),
}

export const skillsEvents = {}

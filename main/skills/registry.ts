// The catalogue of each project: the built-in skills, then the cloud's, then its own; a later one replaces its namesake.

import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { isProjectId } from '@shared/projects/id'
import type { SkillDefinition } from '@shared/skills/types'
import type { CloudSkillRoot } from './cloud/service'
import { resolveCloudSkillDisplayName } from './cloud/state'
import { loadSkillDefinitionFromDirectory, type SkillLoader, scanSkillDefinitionsUnderRoot } from './loader'
import { listPackageEntries } from './package-files'

// Every AI task rescans the skills, so a package is parsed again only when one of its files has changed.

async function stampOf(rootDir: string): Promise<string> {
  const lines = (await listPackageEntries(rootDir)).map(async (path) => {
    const status = await lstat(join(rootDir, path)).catch(() => undefined)
    return [path, status?.size, status?.mtimeMs, status?.ctimeMs].join('\0')
  })
  return (await Promise.all(lines)).join('\n')
}

function createCachingSkillLoader(): SkillLoader {
  const cache = new Map<string, { stamp: string; skill: SkillDefinition }>()
  return async (location) => {
    // Stamped before it is read: a change in between shows at the next scan.
    const stamp = await stampOf(location.rootDir)
    const cached = cache.get(location.rootDir)
    if (cached?.stamp === stamp) return cached.skill
    const skill = await loadSkillDefinitionFromDirectory(location)
    if (skill) cache.set(location.rootDir, { stamp, skill })
    return skill
  }
}

interface SkillFolders {
  builtinDir: string
  /** Holds one folder per project. */
  projectSkillsDir: string
  getActiveCloudSkillRoots?(): Promise<CloudSkillRoot[]>
}

export interface SkillRegistry {
  /** Rejects when a folder cannot be listed; the catalogue then stays as it was. */
  refreshRegistry(projectId?: string): Promise<void>
  /** As of the last refresh; the built-in skills for a project that has had none. */
  getAllSkills(projectId?: string): readonly SkillDefinition[]
  getSkillById(skillId: string, projectId?: string): SkillDefinition | undefined
}

const NO_PROJECT = ''
const byName = new Intl.Collator('zh-CN')

/** Project ids come from pages and imported archives. One that is no plain folder name has no skills of its own. */
function folderNameOf(projectId = NO_PROJECT): string {
  return isProjectId(projectId) ? projectId : NO_PROJECT
}

async function loadCloudSkill(root: CloudSkillRoot, load: SkillLoader): Promise<SkillDefinition[]> {
  const { skillId, rootDir, channel, installStatus } = root
  const skill = await load({ rootDir, id: skillId, scope: 'cloud' })
  if (!skill) return []
  const version = root.version || skill.version
  const name = resolveCloudSkillDisplayName(root.name, skill.name)
  return [{ ...skill, name, version, ...(version && { cloud: { version, channel, installStatus } }) }]
}

export function createSkillRegistry(folders: SkillFolders): SkillRegistry {
  const { builtinDir, projectSkillsDir, getActiveCloudSkillRoots } = folders
  const load = createCachingSkillLoader()
  const catalogues = new Map<string, SkillDefinition[]>()

  async function scanCloudSkills(): Promise<SkillDefinition[]> {
    const roots = (await getActiveCloudSkillRoots?.().catch(() => [])) ?? []
    return (await Promise.all(roots.map((root) => loadCloudSkill(root, load)))).flat()
  }

  async function scanSkillsFromDisk(folderName: string): Promise<SkillDefinition[]> {
    const scopes = await Promise.all([
      scanSkillDefinitionsUnderRoot(builtinDir, 'builtin', load),
      scanCloudSkills(),
      folderName ? scanSkillDefinitionsUnderRoot(join(projectSkillsDir, folderName), 'project', load) : [],
    ])
    const byId = new Map(scopes.flat().map((skill) => [skill.id, skill]))
    return [...byId.values()].sort((a, b) => byName.compare(a.name, b.name))
  }

  const getAllSkills = (projectId?: string) =>
    catalogues.get(folderNameOf(projectId)) ?? catalogues.get(NO_PROJECT) ?? []

  async function refresh(folderName: string): Promise<void> {
    catalogues.set(folderName, await scanSkillsFromDisk(folderName))
  }

  return {
    async refreshRegistry(projectId) {
      const folderName = folderNameOf(projectId)
      try {
        await refresh(folderName)
      } catch (error) {
        if (!catalogues.has(NO_PROJECT)) await refresh(NO_PROJECT)
        throw error
      }
    },
    getAllSkills,
    getSkillById: (skillId, projectId) => getAllSkills(projectId).find((skill) => skill.id === skillId),
  }
}

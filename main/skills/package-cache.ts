// Every AI task rescans the skills, so a package is parsed again only when one of its files has changed.
import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillDefinition } from '@shared/skills/types'
import { loadSkillDefinitionFromDirectory, type SkillLoader } from './loader'
import { listPackageEntries } from './package-files'

async function stampOf(rootDir: string): Promise<string> {
  const lines = (await listPackageEntries(rootDir)).map(async (path) => {
    const status = await lstat(join(rootDir, path)).catch(() => undefined)
    return [path, status?.size, status?.mtimeMs, status?.ctimeMs].join('\0')
  })
  return (await Promise.all(lines)).join('\n')
}

export function createCachingSkillLoader(): SkillLoader {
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

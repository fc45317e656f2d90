import { readdir, stat } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { parseSkillFrontmatter, withoutSourceLines } from '@shared/skills/frontmatter'
import { buildFullManifest, inferSkillMeta } from '@shared/skills/manifest'
import type { SkillDefinition, SkillScope } from '@shared/skills/types'
import { hasWuxiSkillResources, WUXI_INTEGRATION_FILE, WUXI_RESOURCE_FILES } from '@shared/storyboard/routing/wuxi'
import { WUXI_INTEGRATION_VERSION } from '@shared/storyboard/skill-version'
import { errorCode } from '@shared/values'
import { loadSkillReferenceFile, SKILL_FILE } from './package-files'
import {
  discoverSkillResources,
  hasStoryboardSelectedReferences,
  STORYBOARD_ROUTING_FILE,
  safeFiles,
} from './resources'

/** The files that direct a fight: those of the routing file, or of an older package the usual ones. */
async function wuxiRouteOf(rootDir: string, referenceFiles: readonly string[]): Promise<readonly string[]> {
  if (!hasStoryboardSelectedReferences({ referenceFiles: [...referenceFiles] })) {
    return referenceFiles.includes(WUXI_INTEGRATION_FILE) ? [WUXI_INTEGRATION_FILE, ...WUXI_RESOURCE_FILES] : []
  }
  const { parseStoryboardRouting } = await import('@shared/storyboard/routing/table')
  const text = await loadSkillReferenceFile({ rootDir }, STORYBOARD_ROUTING_FILE)
  return parseStoryboardRouting(text).optional.wuxi
}

/** Adds them to the skill's references. A faulty routing file adds nothing here; it is refused when a task needs it. */
async function addWuxiResources(
  rootDir: string,
  referenceFiles: string[],
): Promise<Pick<SkillDefinition, 'wuxiIntegrationVersion' | 'referenceFiles'>> {
  const route = await wuxiRouteOf(rootDir, referenceFiles).catch(() => [])
  const found = await safeFiles(rootDir, [...route])
  return {
    referenceFiles: [...new Set([...referenceFiles, ...found])],
    ...(hasWuxiSkillResources(found, route) && { wuxiIntegrationVersion: WUXI_INTEGRATION_VERSION }),
  }
}

const PATH_PREFIXES: Record<SkillScope, string> = {
  builtin: 'skills',
  project: 'project-skills',
  cloud: 'cloud-skills',
}

interface SkillLocation {
  rootDir: string
  id: string
  scope: SkillScope
  group?: string
}

export type SkillLoader = (location: SkillLocation) => Promise<SkillDefinition | undefined>

/** Nothing for a package that cannot be read. */
export const loadSkillDefinitionFromDirectory: SkillLoader = (location) => loadPackage(location).catch(() => undefined)

async function loadPackage({ rootDir, id, scope, group = '' }: SkillLocation): Promise<SkillDefinition> {
  const text = await loadSkillReferenceFile({ rootDir }, SKILL_FILE)
  const head = parseSkillFrontmatter(text)
  const inferred = inferSkillMeta(id, head.description)
  const manifestFiles = head.references.map((rule) => rule.file)
  const discovered = await discoverSkillResources(rootDir, text, manifestFiles)
  const { wuxiIntegrationVersion, referenceFiles } = await addWuxiResources(rootDir, discovered.referenceFiles)
  return {
    ...(wuxiIntegrationVersion && { wuxiIntegrationVersion }),
    id,
    name: head.name || id,
    version: head.version,
    path: posix.join(PATH_PREFIXES[scope], group, id),
    scope,
    rootDir,
    description: head.description,
    source: head.source,
    manifest: buildFullManifest(head, inferred),
    compatibility: head.overrides.compatibility ?? inferred.compatibility,
    compatibilityNote: head.overrides.compatibilityNote ?? inferred.compatibilityNote,
    enabled: head.overrides.enabled ?? inferred.enabled,
    referencesCount: referenceFiles.length,
    ...discovered,
    referenceFiles,
    content: withoutSourceLines(text),
  }
}

async function subfolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true })
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name)
}

async function isPackage(folder: string): Promise<boolean> {
  const status = await stat(join(folder, SKILL_FILE)).catch(() => undefined)
  return status?.isFile() ?? false
}

/** The folder itself when it is a package; else it is a group, and these are its subfolders. */
async function locationsIn(root: string, name: string, scope: SkillScope): Promise<SkillLocation[]> {
  const folder = join(root, name)
  if (await isPackage(folder)) return [{ rootDir: folder, id: name, scope }]
  return (await subfolders(folder)).map((id) => ({ rootDir: join(folder, id), id, scope, group: name }))
}

export async function scanSkillDefinitionsUnderRoot(
  root: string,
  scope: SkillScope,
  load: SkillLoader = loadSkillDefinitionFromDirectory,
): Promise<SkillDefinition[]> {
  const names = await subfolders(root).catch((error) => {
    if (errorCode(error) === 'ENOENT') return []
    throw error
  })
  const locations = await Promise.all(names.map((name) => locationsIn(root, name, scope)))
  const skills = await Promise.all(locations.flat().map((location) => load(location)))
  return skills.filter((skill) => skill !== undefined)
}

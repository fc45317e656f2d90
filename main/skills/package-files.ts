// Every file of a skill is read through here, and none may lie outside its package.
import { realpathSync } from 'node:fs'
import { lstat, readdir, readFile, realpath } from 'node:fs/promises'
import { isAbsolute, posix, resolve, sep } from 'node:path'
import { relativeManagedPath } from '@main/support/managed-path'
import { shouldLoadReference } from '@shared/skills/manifest'
import type { SkillDefinition, SkillReferenceContent, SkillTask } from '@shared/skills/types'

export const SKILL_FILE = 'SKILL.md'
export const TEXT_RESOURCE = /\.(md|txt|ya?ml|json|toml|csv|tsv)$/i
export const URL_SCHEME = /^[a-z][a-z\d+.-]*:/i
export const isMarkdownFile = (file: string): boolean => /\.md$/i.test(file)

const MAX_ROUTED_REFERENCE_CHARS = 12_000

type SkillFolder = Pick<SkillDefinition, 'rootDir'>

interface SkillResource {
  absolutePath: string
  relativePath: string
}

/** The real path of a file of the package. */
export function resolveSkillRelativePath({ rootDir }: SkillFolder, relativePath: string): string {
  const path = relativePath.trim()
  if (!path) throw new Error('relPath 不能为空')
  if (isAbsolute(path)) throw new Error('relPath 必须是相对路径，禁止绝对路径')
  const target = resolve(rootDir, path)
  if (!relativeManagedPath(rootDir, target)) throw new Error(`relPath 越界：${path} 解析后位于 skill 目录之外`)
  const realTarget = realpathSync(target)
  if (!relativeManagedPath(realpathSync(rootDir), realTarget)) {
    throw new Error(`relPath 越界：${path} 通过符号链接指向 skill 目录之外`)
  }
  return realTarget
}

export async function loadSkillReferenceFile(skill: SkillFolder, relativePath: string): Promise<string> {
  return readFile(resolveSkillRelativePath(skill, relativePath), 'utf8')
}

/** For callers that go on without a file that cannot be read. */
export function readSkillFileIfPossible(skill: SkillFolder, relativePath: string): Promise<string | undefined> {
  return loadSkillReferenceFile(skill, relativePath).catch(() => undefined)
}

/** The files that the skill's rules route to this task, each once. */
export function routedReferenceFiles({ manifest }: SkillDefinition, request: SkillTask): string[] {
  const rules = manifest.references.filter((rule) => shouldLoadReference(rule.loadWhen, request))
  return [...new Set(rules.map((rule) => rule.file))]
}

export async function loadSkillReferences(
  skill: SkillDefinition,
  request: SkillTask,
): Promise<SkillReferenceContent[]> {
  const references = await Promise.all(
    routedReferenceFiles(skill, request).map(async (file) => {
      const text = await readSkillFileIfPossible(skill, file)
      return text === undefined ? [] : [{ file, content: text.slice(0, MAX_ROUTED_REFERENCE_CHARS) }]
    }),
  )
  return references.flat()
}

function withoutLinkDecoration(destination: string): string {
  const path = destination
    .trim()
    .replace(/^<(.*)>$/, '$1')
    .replace(/[?#].*/, '')
  try {
    return decodeURIComponent(path)
  } catch {
    // A lone percent sign is part of the name.
    return path
  }
}

/** A regular text file inside the package, other than its SKILL.md; else nothing. */
export async function resolveSafeSkillTextResource(
  rootDir: string,
  writtenPath: string,
  fromFolder = '',
): Promise<SkillResource | undefined> {
  const path = withoutLinkDecoration(writtenPath).replaceAll('\\', '/')
  if (path.includes('\0') || path.startsWith('/') || URL_SCHEME.test(path) || !TEXT_RESOURCE.test(path))
    return undefined
  const base = resolve(rootDir, fromFolder)
  if (base !== resolve(rootDir) && !relativeManagedPath(rootDir, base)) return undefined
  const absolutePath = resolve(base, path)
  const relativePath = relativeManagedPath(rootDir, absolutePath)?.replaceAll(sep, '/')
  if (!relativePath || relativePath.toLowerCase() === SKILL_FILE.toLowerCase()) return undefined
  try {
    const [status, realRoot, realTarget] = await Promise.all([
      lstat(absolutePath),
      realpath(rootDir),
      realpath(absolutePath),
    ])
    return status.isFile() && relativeManagedPath(realRoot, realTarget) ? { absolutePath, relativePath } : undefined
  } catch {
    return undefined
  }
}

/** Everything below a folder of the package but folders. Links are not followed, unreadable folders passed over. */
export async function listPackageEntries(rootDir: string, folder = ''): Promise<string[]> {
  const entries = await readdir(resolve(rootDir, folder), { withFileTypes: true }).catch(() => [])
  const lists = await Promise.all(
    entries.map((entry) => {
      const path = posix.join(folder, entry.name)
      return entry.isDirectory() ? listPackageEntries(rootDir, path) : [path]
    }),
  )
  return lists.flat()
}

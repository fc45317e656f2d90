// Finds the reference files of a package: by links, by the manifest's rules and in `references/`.
import { lstat } from 'node:fs/promises'
import { join, posix } from 'node:path'
import type { SkillDefinition } from '@shared/skills/types'
import MarkdownIt from 'markdown-it'
import {
  isMarkdownFile,
  listPackageEntries,
  readSkillFileIfPossible,
  resolveSafeSkillTextResource,
} from './package-files'

export const STORYBOARD_ROUTING_FILE = 'storyboard-routing.json'

/** Such a skill's references follow from the storyboard's options, and its version is the one it declares itself. */
export function hasStoryboardSelectedReferences({ referenceFiles }: Pick<SkillDefinition, 'referenceFiles'>): boolean {
  return referenceFiles.includes(STORYBOARD_ROUTING_FILE)
}

const MAX_LINKED_FILES = 200
const MAX_LINK_DEPTH = 4
/** Longer texts are searched this far: parsing megabytes of links would hold the host for seconds. */
const MAX_SEARCHED_CHARS = 200_000

// Nothing is rendered. With HTML on, a link inside a comment is none; destinations stay as they are written.
const markdown = new MarkdownIt({ html: true })
markdown.normalizeLink = (destination) => destination

export function extractMarkdownResourceLinks(text: string): string[] {
  return markdown
    .parse(text.slice(0, MAX_SEARCHED_CHARS), {})
    .flatMap((block) => block.children ?? [])
    .filter((token) => token.type === 'link_open')
    .map((token) => String(token.attrGet('href') ?? ''))
}

/** Breadth first, so the limit drops the remotest files. */
async function discoverLinkedResources(rootDir: string, skillText: string): Promise<string[]> {
  const found = new Set<string>()
  const queue = [{ text: skillText, folder: '', depth: 0 }]
  for (const { text, folder, depth } of queue) {
    for (const link of new Set(extractMarkdownResourceLinks(text))) {
      const resource =
        (await resolveSafeSkillTextResource(rootDir, link)) ??
        (await resolveSafeSkillTextResource(rootDir, link, folder))
      const file = resource?.relativePath
      if (!file || found.has(file)) continue
      if (found.add(file).size >= MAX_LINKED_FILES) return [...found]
      if (!isMarkdownFile(file) || depth >= MAX_LINK_DEPTH) continue
      const linkedText = await readSkillFileIfPossible({ rootDir }, file)
      if (linkedText) queue.push({ text: linkedText, folder: posix.dirname(file), depth: depth + 1 })
    }
  }
  return [...found]
}

export async function safeFiles(rootDir: string, paths: string[]): Promise<string[]> {
  const resources = await Promise.all(paths.map((path) => resolveSafeSkillTextResource(rootDir, path)))
  return resources.flatMap((resource) => resource?.relativePath ?? [])
}

const statusOf = (rootDir: string, name: string) => lstat(join(rootDir, name)).catch(() => undefined)

async function listLegacyReferenceFiles(rootDir: string): Promise<string[]> {
  if (!(await statusOf(rootDir, 'references'))?.isDirectory()) return []
  const names = await listPackageEntries(rootDir, 'references')
  // These are names, not links: a "#" or "%" in them means nothing.
  const files = await safeFiles(rootDir, names.map(encodeURIComponent))
  return files.sort((a, b) => a.localeCompare(b))
}

export async function discoverSkillResources(
  rootDir: string,
  skillText: string,
  manifestFiles: string[],
): Promise<Pick<SkillDefinition, 'referenceFiles' | 'linkedReferenceFiles' | 'legacyReferenceFiles'>> {
  const [linked, declared, legacy, routing] = await Promise.all([
    discoverLinkedResources(rootDir, skillText),
    safeFiles(rootDir, manifestFiles),
    listLegacyReferenceFiles(rootDir),
    statusOf(rootDir, STORYBOARD_ROUTING_FILE),
  ])
  // A routing file is listed even when it is unusable, so that its skill is still known for a storyboard skill.
  const referenceFiles = new Set([...linked, ...declared, ...legacy, ...(routing ? [STORYBOARD_ROUTING_FILE] : [])])
  return { referenceFiles: [...referenceFiles], linkedReferenceFiles: linked, legacyReferenceFiles: legacy }
}

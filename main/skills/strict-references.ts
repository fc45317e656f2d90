// All that a skill refers to, uncut. The first file that is amiss fails the whole.
import { posix } from 'node:path'
import type { SkillDefinition, SkillTask } from '@shared/skills/types'
import {
  isMarkdownFile,
  loadSkillReferenceFile,
  routedReferenceFiles,
  SKILL_FILE,
  TEXT_RESOURCE,
  URL_SCHEME,
} from './package-files'
import { extractMarkdownResourceLinks } from './resources'

const MAX_FILES = 200

function addLinkedFiles(files: Set<string>, text: string, folder: string): void {
  for (const link of extractMarkdownResourceLinks(text)) {
    if (URL_SCHEME.test(link) || link.startsWith('//')) continue
    const path = decodeURIComponent(link.replace(/[?#].*/, '')).replaceAll('\\', '/')
    if (!TEXT_RESOURCE.test(path)) continue
    if (path.startsWith('/')) throw new Error('SKILL_REFERENCE_INVALID')
    const file = posix.join(folder, path)
    if (file !== SKILL_FILE) files.add(file)
  }
  if (files.size > MAX_FILES) throw new Error('SKILL_REFERENCE_LIMIT_EXCEEDED')
}

export async function strictReferenceSections(skill: SkillDefinition, request: SkillTask): Promise<string[]> {
  const routed = routedReferenceFiles(skill, request)
  const files = new Set([...routed, ...skill.linkedReferenceFiles, ...skill.legacyReferenceFiles])
  addLinkedFiles(files, skill.content, '')
  const sections: string[] = []
  // The set grows while it is walked.
  for (const file of files) {
    const text = await loadSkillReferenceFile(skill, file)
    if (!text.trim() || text.includes('\0')) throw new Error(`SKILL_REFERENCE_INVALID: ${file}`)
    if (isMarkdownFile(file)) addLinkedFiles(files, text, posix.dirname(file))
    sections.push(`### ${skill.name} — ${file}\n${text.trim()}`)
  }
  return sections
}

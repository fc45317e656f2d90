// What the cloud skill worker does.
import { readFile } from 'node:fs/promises'
import { writePrivateFile } from '@main/support/atomic-file'
import { sha256Of } from '@main/support/file-digests'
import { unlessMissing } from '@main/support/missing'
import type { SkillDefinition, SkillTask } from '@shared/skills/types'
import { asRecord } from '@shared/values'
import { type AuthorityBlockOptions, buildRequiredSkillAuthorityBlock } from '../authority-block'
import { loadSkillDefinitionFromDirectory } from '../loader'
import { loadSkillReferenceFile } from '../package-files'
import { hasStoryboardSelectedReferences } from '../resources'
import { assertSkillSegment, MAX_ARCHIVE_BYTES, releasePaths, type SkillRelease } from './layout'
import { materializeCloudSkillArchive } from './unpack'

interface InstallRequest extends SkillRelease {
  root: string
  /** Without them the cached archive is meant. */
  bytes?: Uint8Array
}

export interface LoadRequest extends Pick<AuthorityBlockOptions, 'profile'> {
  rootDir: string
  skillId: string
  task: SkillTask
  skillVersion?: string
}

const isUsable = (skill?: SkillDefinition): skill is SkillDefinition =>
  skill !== undefined && skill.compatibility !== 'external-only'

async function install({ root, bytes: downloaded, ...release }: InstallRequest) {
  const { archive, folder } = releasePaths(root, release)
  const bytes = downloaded ? Buffer.from(downloaded) : await readFile(archive)
  if (bytes.length > MAX_ARCHIVE_BYTES) throw new Error('SKILL_ARCHIVE_TOO_LARGE')
  if (sha256Of(bytes) !== release.checksum.toLowerCase()) {
    throw new Error('SKILL_CHECKSUM_MISMATCH')
  }
  const counts = await materializeCloudSkillArchive(bytes, folder)
  if (downloaded) await writePrivateFile(archive, bytes)
  const skill = await loadSkillDefinitionFromDirectory({ rootDir: folder, id: release.skillId, scope: 'cloud' })
  return { ...counts, destinationDir: folder, skillVersion: skill?.version || undefined, compatible: isUsable(skill) }
}

async function readInstructionReferences(rootDir: string): Promise<string[]> {
  const text = await unlessMissing(loadSkillReferenceFile({ rootDir }, 'agent-skill.json'))
  const { instructionReferences: files = [] } = asRecord(JSON.parse(text ?? '{}'))
  if (Array.isArray(files) && files.every((file) => typeof file === 'string')) return files
  throw new Error('SKILL_REFERENCE_INVALID')
}

async function load({ rootDir, skillId, task, profile, skillVersion }: LoadRequest) {
  assertSkillSegment(skillId)
  const skill = await loadSkillDefinitionFromDirectory({ rootDir, id: skillId, scope: 'cloud' })
  if (!isUsable(skill)) throw new Error('SKILL_CONTENT_UNAVAILABLE')
  // A storyboard skill's routing is bound to the version that the package itself declares.
  const keepsVersion = hasStoryboardSelectedReferences(skill)
  const definition: SkillDefinition = {
    ...skill,
    version: skillVersion && !keepsVersion ? skillVersion : skill.version,
    linkedReferenceFiles: [...new Set([...skill.linkedReferenceFiles, ...(await readInstructionReferences(rootDir))])],
  }
  const instructions = await buildRequiredSkillAuthorityBlock([definition], task, { profile, strict: true })
  return { definition, instructions }
}

export const cloudSkillOperations = { install, load }
export type CloudSkillOperations = typeof cloudSkillOperations

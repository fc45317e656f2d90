// Where an account's cloud skills lie, and which names may become part of those paths.
import { join } from 'node:path'

export const MAX_ARCHIVE_BYTES = 50 * 1024 * 1024

export interface SkillRelease {
  skillId: string
  version: string
  /** SHA-256 of the archive, in hexadecimal digits. */
  checksum: string
}

export function isSkillSegment(value: unknown): value is string {
  return typeof value === 'string' && /^[A-Za-z\d][\w.-]{0,127}$/.test(value) && !value.includes('..')
}

export function assertSkillSegment(value: unknown): asserts value is string {
  if (!isSkillSegment(value)) throw new Error('SKILL_IDENTIFIER_INVALID')
}

export const isChecksum = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{64}$/i.test(value)

export function releasePaths(accountRoot: string, { skillId, version, checksum }: SkillRelease) {
  assertSkillSegment(skillId)
  assertSkillSegment(version)
  if (!isChecksum(checksum)) throw new Error('SKILL_CHECKSUM_INVALID')
  const name = `${version}-${checksum.toLowerCase()}`
  return {
    archive: join(accountRoot, 'artifacts', skillId, `${name}.zip`),
    folder: join(accountRoot, 'materialized', skillId, name),
  }
}

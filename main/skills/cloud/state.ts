// The record of one account's cloud skills.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { parseSkillFrontmatter } from '@shared/skills/frontmatter'
import type { CloudSkillStateItem } from '@shared/skills/types'
import { asRecord, isRecord, parseJson, trimmedText } from '@shared/values'
import { readSkillFileIfPossible, SKILL_FILE } from '../package-files'
import { isChecksum, isSkillSegment, releasePaths } from './layout'

const STATE_VERSION = 2

/** By skill id. */
export type CloudSkillItems = Map<string, CloudSkillStateItem>

const stateFile = (root: string) => join(root, 'state.json')

export function resolveCloudSkillDisplayName(...names: unknown[]): string {
  return names.map((name) => trimmedText(name)).find(Boolean) ?? ''
}

/** Nothing when the folder holds no readable package; the empty text when that declares no version. */
export async function readCanonicalSkillVersion(rootDir: string): Promise<string | undefined> {
  const text = await readSkillFileIfPossible({ rootDir }, SKILL_FILE)
  return text === undefined ? undefined : parseSkillFrontmatter(text).version
}

const isItem = (value: unknown): value is CloudSkillStateItem => isRecord(value) && isSkillSegment(value.skillId)

/** The user-data folder may have moved since the folder was noted. */
function withPresentFolder(root: string, item: CloudSkillStateItem): CloudSkillStateItem {
  const isUnpacked = item.materializedDir && isSkillSegment(item.version) && isChecksum(item.checksum)
  return { ...item, materializedDir: isUnpacked ? releasePaths(root, item).folder : undefined }
}

export async function readItems(root: string): Promise<CloudSkillItems> {
  const { version, items } = asRecord(parseJson(await readFile(stateFile(root), 'utf8').catch(() => '')))
  const stored = version === STATE_VERSION ? Object.values(asRecord(items)).filter(isItem) : []
  return new Map(stored.map((item) => [item.skillId, withPresentFolder(root, item)]))
}

export function writeItems(root: string, items: CloudSkillItems): Promise<void> {
  return writePrivateFile(stateFile(root), JSON.stringify({ version: STATE_VERSION, items: Object.fromEntries(items) }))
}

// The skills that the local cloud publishes: every folder of `packages/`, and what a test puts beside them.
import { readdir, readFile } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { sha256Of } from '@main/support/file-digests'
import { parseSkillFrontmatter } from '@shared/skills/frontmatter'
import type { UnknownRecord } from '@shared/values'

// Two levels up is the root, from this source file as from its bundle in dist/host.
const PACKAGES_DIR = fileURLToPath(new URL('../../local-cloud/skills/packages', import.meta.url))

/** By their paths in the package. */
type SkillFiles = Record<string, string | Buffer>

/**
 * A shelf holds these objects themselves, not copies: a later change of status shows in what find
 * and list have already handed out.
 */
export interface PublishedSkill {
  skillId: string
  name: string
  summary: string
  status: 'published' | 'deprecated' | 'draft' | 'disabled'
  version: string
  bytes: Buffer
  checksum: string
  artifactUrl: string
  manifest: UnknownRecord
}

/** Whatever is left out follows from the files. */
export type SkillPublication = Partial<PublishedSkill> & { skillId: string; files?: SkillFiles }

/** The same files give the same bytes, at every start and in every time zone. */
export async function packSkill(files: SkillFiles): Promise<Buffer> {
  // Loaded at the first packing, so importing this module does not need the zip library.
  const { ZipFile } = await import('yazl')
  const zip = new ZipFile()
  // The date is built from local parts, and the DOS field stores local parts without a zone, so
  // every zone writes the same bytes. The extra timestamp that yazl adds otherwise is in UTC and
  // would differ.
  const fixed = { mtime: new Date(2020, 0, 1), forceDosTimestamp: true }
  // The order of the keys depends on how the folder was read. Comparing code units, not by locale,
  // fixes it for every machine.
  for (const [path, content] of Object.entries(files).sort(([a], [b]) => (a < b ? -1 : 1))) {
    zip.addBuffer(Buffer.from(content), path, fixed)
  }
  zip.end()
  return buffer(zip.outputStream)
}

/**
 * Given values are spread last and win over derived ones. Given bytes are not packed again, and
 * the checksum is then taken from them. A version from the frontmatter comes before 1.0.0 and also
 * ends up in artifactUrl.
 */
async function complete({ files = {}, ...given }: SkillPublication): Promise<PublishedSkill> {
  const head = parseSkillFrontmatter(String(files['SKILL.md'] ?? ''))
  const { skillId, version = head.version || '1.0.0', bytes = await packSkill(files) } = given
  return {
    name: head.name || skillId,
    summary: head.description,
    status: 'published',
    version,
    bytes,
    checksum: sha256Of(bytes),
    artifactUrl: `/api/desktop/skills/artifacts/${encodeURIComponent(skillId)}/${encodeURIComponent(version)}`,
    manifest: { entry: 'SKILL.md', remoteDependencies: [] },
    ...given,
  }
}

async function readPackage(skillId: string): Promise<PublishedSkill> {
  const folder = join(PACKAGES_DIR, skillId)
  const files: SkillFiles = {}
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    // Folders come up as entries too and are skipped; their files follow by themselves. On Windows
    // references\a.md becomes references/a.md, so the keys and the archive are the same on each
    // platform.
    if (entry.isFile()) files[relative(folder, path).replaceAll(sep, '/')] = await readFile(path)
  }
  return complete({ skillId, files })
}

async function readPackages(): Promise<Map<string, PublishedSkill>> {
  const folders = (await readdir(PACKAGES_DIR, { withFileTypes: true })).filter((entry) => entry.isDirectory())
  // One package that cannot be read fails the whole shelf.
  const skills = await Promise.all(folders.map(({ name }) => readPackage(name)))
  return new Map(skills.map((skill) => [skill.skillId, skill]))
}

export type SkillShelf = ReturnType<typeof createSkillShelf>

export function createSkillShelf() {
  let packed: Promise<Map<string, PublishedSkill>> | undefined
  const all = () => {
    // The promise is kept, not its result, so calls that arrive during the first read share it and
    // later change the same map.
    packed ??= readPackages()
    return packed
  }
  return {
    list: async () => [...(await all()).values()],
    find: async (skillId: string) => (await all()).get(skillId),
    async publish(publication: SkillPublication): Promise<void> {
      // An id that is already there is replaced and keeps its place in the list.
      const [skills, skill] = await Promise.all([all(), complete(publication)])
      skills.set(skill.skillId, skill)
    },
    async withdraw(skillId: string): Promise<void> {
      const skills = await all()
      skills.delete(skillId)
    },
    async disable(skillId: string): Promise<void> {
      // The skill stays listed with its new status, unlike after withdraw. An unknown id changes
      // nothing.
      const skill = (await all()).get(skillId)
      if (skill) skill.status = 'disabled'
    },
  }
}

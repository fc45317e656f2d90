import type { CloudSkillStateItem } from '@shared/skills/types'
import { errorMessage, nowIso } from '@shared/values'
import { artifactPathOf, type CloudSkillApi, type CloudSkillCatalogItem, SkillServiceError } from './api'
import type { CloudSkillOperations } from './operations'
import { readCanonicalSkillVersion, resolveCloudSkillDisplayName } from './state'

export const DISABLED_MESSAGE = '云技能已禁用'

export interface InstallPlace {
  root: string
  api: CloudSkillApi
  worker: CloudSkillOperations
}

const incompatible = (error: string) => ({ status: 'error', compatibility: 'incompatible', error }) as const

/** What is known of a skill before any release of it. */
export function listedItem(entry: CloudSkillCatalogItem, previous?: CloudSkillStateItem): CloudSkillStateItem {
  return {
    skillId: entry.skillId,
    name: resolveCloudSkillDisplayName(entry.name, previous?.name, entry.skillId),
    summary: entry.summary,
    channel: entry.defaultChannel,
    version: '',
    checksum: '',
    status: 'error',
    compatibility: 'compatible',
    updatedAt: nowIso(),
  }
}

export function failedItem(item: CloudSkillStateItem, error: unknown): CloudSkillStateItem {
  const isRefused = error instanceof SkillServiceError && [401, 403, 404].includes(error.status)
  return { ...item, status: isRefused ? 'unauthorized' : 'error', error: errorMessage(error) }
}

/** Without `verify`, a release that is ready and still on the disk is taken as it is. */
export async function installCloudSkill(
  { root, api, worker }: InstallPlace,
  entry: CloudSkillCatalogItem,
  previous: CloudSkillStateItem | undefined,
  { verify }: { verify: boolean },
): Promise<CloudSkillStateItem> {
  if (entry.status !== 'published' && entry.status !== 'deprecated') throw new SkillServiceError(DISABLED_MESSAGE, 403)
  const release = await api.resolve(entry)
  const { skillId, version, checksum } = release
  const item: CloudSkillStateItem = { ...listedItem(entry, previous), version, checksum, status: 'ready' }
  if (!release.isSupported) return { ...item, ...incompatible('当前技能需要不受支持的入口或远程服务') }

  const isCurrent = previous?.status === 'ready' && previous.version === version && previous.checksum === checksum
  if (!verify && isCurrent && previous.materializedDir) {
    const declared = await readCanonicalSkillVersion(previous.materializedDir)
    if (declared !== undefined) return { ...previous, ...item, contentVersion: declared || undefined }
  }

  const artifactPath = artifactPathOf(release)
  const request = { root, skillId, version, checksum }
  const installed = await worker
    .install(request)
    .catch(async () => worker.install({ ...request, bytes: await api.download(artifactPath) }))
  return {
    ...item,
    contentVersion: installed.skillVersion,
    materializedDir: installed.destinationDir,
    referencesCount: installed.fileCount - 1,
    ...(!installed.compatible && incompatible('技能格式或声明的运行能力不兼容')),
  }
}

// Keeps, for each account and team, a verified copy of the skills that the cloud publishes to it.
import { join } from 'node:path'
import type { CloudClient } from '@main/cloud/client'
import { sha256Of } from '@main/support/file-digests'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import type { CloudSkillStateItem, SkillTask } from '@shared/skills/types'
import { type CloudSkillCatalogItem, createCloudSkillApi, SkillServiceError } from './api'
import { DISABLED_MESSAGE, failedItem, type InstallPlace, installCloudSkill, listedItem } from './install'
import { assertSkillSegment } from './layout'
import type { CloudSkillOperations, LoadRequest } from './operations'
import { type CloudSkillItems, readCanonicalSkillVersion, readItems, writeItems } from './state'

const REVOKED_MESSAGE = '云技能授权已撤销'

export interface CloudSkillServiceOptions {
  cloud: Pick<CloudClient, 'getDuskmerePublicSession' | 'duskmereCloudFetch'>
  userDataDir: string
  appVersion: string
  worker: CloudSkillOperations
}

export interface CloudSkillRoot {
  skillId: string
  name: string
  rootDir: string
  /** What the package itself declares. */
  version?: string
  channel: string
  installStatus: 'ready'
}

/** One account as it was signed in when an operation began. */
interface Scope extends InstallPlace {
  key: string
  assert(): Promise<void>
}

function revokeMissing(items: CloudSkillItems, catalog: CloudSkillCatalogItem[]): void {
  const statuses = new Map(catalog.map(({ skillId, status }) => [skillId, status]))
  for (const [skillId, item] of items) {
    const status = statuses.get(skillId)
    if (status === undefined) items.set(skillId, { ...item, status: 'unauthorized', error: REVOKED_MESSAGE })
    if (status === 'draft' || status === 'disabled') {
      items.set(skillId, { ...item, status: 'disabled', error: DISABLED_MESSAGE })
    }
  }
}

async function save(scope: Scope, items: CloudSkillItems): Promise<void> {
  await scope.assert()
  await writeItems(scope.root, items)
}

async function readAgainstCatalog(scope: Scope) {
  const items = await readItems(scope.root)
  const catalog = await scope.api.readCatalog()
  revokeMissing(items, catalog)
  return { items, catalog }
}

async function sync(scope: Scope): Promise<CloudSkillStateItem[]> {
  const { items, catalog } = await readAgainstCatalog(scope)
  for (const entry of catalog) {
    const previous = items.get(entry.skillId)
    const item = await installCloudSkill(scope, entry, previous, { verify: false }).catch((error) =>
      failedItem(previous ?? listedItem(entry), error),
    )
    items.set(entry.skillId, item)
  }
  await save(scope, items)
  return [...items.values()]
}

async function invoke(scope: Scope, request: Omit<LoadRequest, 'rootDir'>) {
  const { skillId } = request
  const { items, catalog } = await readAgainstCatalog(scope)
  try {
    const entry = catalog.find((listed) => listed.skillId === skillId)
    if (!entry) throw new SkillServiceError(REVOKED_MESSAGE, 403)
    const state = await installCloudSkill(scope, entry, items.get(skillId), { verify: true })
    items.set(skillId, state)
    if (state.status !== 'ready' || !state.materializedDir) throw new Error(state.error || 'SKILL_NOT_READY')
    const loaded = await scope.worker.load({ ...request, rootDir: state.materializedDir })
    const version = state.contentVersion || loaded.definition.version
    const cloud = { version, channel: state.channel, installStatus: 'ready' }
    await save(scope, items)
    return { ...loaded, definition: { ...loaded.definition, name: state.name, version, cloud }, state }
  } catch (error) {
    const item = items.get(skillId)
    if (item) items.set(skillId, failedItem(item, error))
    await save(scope, items)
    throw error
  }
}

async function withDeclaredVersion(item: CloudSkillStateItem): Promise<CloudSkillStateItem> {
  if (item.status !== 'ready' || !item.materializedDir) return item
  return { ...item, contentVersion: (await readCanonicalSkillVersion(item.materializedDir)) || undefined }
}

export type CloudSkillService = ReturnType<typeof createCloudSkillService>

export function createCloudSkillService({ cloud, userDataDir, appVersion, worker }: CloudSkillServiceOptions) {
  const queue = createKeyedSerialQueue()
  const runningSyncs = new Map<string, Promise<CloudSkillStateItem[]>>()
  let epoch = 0

  async function readAccountKey(): Promise<string> {
    const session = await cloud.getDuskmerePublicSession()
    if (!session) return ''
    const identity = JSON.stringify([session.user.id, session.activeOrganizationId, session.activeTeamId])
    return sha256Of(identity).slice(0, 24)
  }

  async function findScope(): Promise<Scope | undefined> {
    const takenAt = epoch
    const accountKey = await readAccountKey()
    if (!accountKey) return undefined
    async function assert(): Promise<void> {
      if ((await readAccountKey()) !== accountKey || epoch !== takenAt) {
        throw new SkillServiceError('云技能账号已变化，请重新选择', 401)
      }
    }
    const root = join(userDataDir, 'cloud-skills', 'accounts', accountKey)
    const api = createCloudSkillApi(cloud.duskmereCloudFetch, appVersion, assert)
    return { key: `${accountKey}:${takenAt}`, root, assert, api, worker }
  }

  async function takeScope(): Promise<Scope> {
    const scope = await findScope()
    if (!scope) throw new SkillServiceError('请先登录后使用云技能', 401)
    return scope
  }

  /** As last saved, without the network. */
  async function readCloudSkillState(): Promise<CloudSkillStateItem[]> {
    const scope = await findScope()
    if (!scope) return []
    const items = await Promise.all([...(await readItems(scope.root)).values()].map(withDeclaredVersion))
    await scope.assert()
    return items
  }

  return {
    readCloudSkillState,

    async syncCloudSkills(): Promise<CloudSkillStateItem[]> {
      const scope = await takeScope()
      const { key } = scope
      const running = runningSyncs.get(key) ?? queue.run(key, () => sync(scope)).finally(() => runningSyncs.delete(key))
      runningSyncs.set(key, running)
      return running
    },

    /** Asks the cloud again and unpacks afresh, so what comes back is authorized and unaltered. */
    async resolveCloudSkillForInvocation(skillId: string, task: SkillTask, profile: LoadRequest['profile']) {
      assertSkillSegment(skillId)
      const scope = await takeScope()
      return queue.run(scope.key, () => invoke(scope, { skillId, task, profile }))
    },

    async deactivateCloudSkills(): Promise<void> {
      epoch++
      const scope = await findScope()
      if (!scope) return
      await queue.run(scope.key, async () => {
        const items = await readItems(scope.root)
        for (const [skillId, item] of items) items.set(skillId, { ...item, status: 'unauthorized' })
        await save(scope, items)
      })
    },

    async getActiveCloudSkillRoots(): Promise<CloudSkillRoot[]> {
      return (await readCloudSkillState()).flatMap(({ skillId, name, status, channel, ...item }) =>
        status === 'ready' && item.materializedDir
          ? [
              {
                skillId,
                name,
                rootDir: item.materializedDir,
                version: item.contentVersion,
                channel,
                installStatus: status,
              },
            ]
          : [],
      )
    },
  }
}

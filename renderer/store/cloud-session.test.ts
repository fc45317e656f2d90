import { installFakeBridge } from '@renderer/testing/fake-bridge'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { PlatformApi } from '@shared/channels'
import { type CloudProjectPreview, filterProjectsForActiveTeam } from '@shared/cloud/project-sync'
import { PAYER_CHANGED } from '@shared/cloud/scope'
import type { PublicSession } from '@shared/cloud/types'
import { beforeEach, expect, it, vi } from 'vitest'
import { payerChanges } from './account-resets'
import { loadWorkspaceCloudProjectPreviews, sharedCloudProjectPreviews } from './cloud-projects'
import { loadSharedCloudSession, setSharedCloudSession, sharedCloudSession } from './cloud-session'
import { switchActiveTeam } from './cloud-team'

const inTeam = (activeTeamId: string): PublicSession => ({
  cloudBaseUrl: '',
  deviceId: 'device',
  user: { id: 'user' },
  memberships: [],
  activeOrganizationId: 'organization',
  activeTeamId,
})

beforeEach(() => setSharedCloudSession(inTeam('held')))

it.each([
  ['fetch failed', null, 'held'],
  ['fetch failed', inTeam('stored'), 'stored'],
  ['已退出，请重新登录', null, undefined],
  ['登录令牌已经失效', null, undefined],
])('after a refresh that fails with "%s" holds the right session (%#)', async (error, stored, team) => {
  installFakeBridge({
    refreshDuskmereMe: async () => ({ success: false, error }),
    getDuskmereSession: async () => ({ success: true, result: stored }),
  })
  const loading = loadSharedCloudSession({ refresh: true })
  await (team ? loading : expect(loading).rejects.toThrow(error))
  expect(sharedCloudSession.value?.activeTeamId).toBe(team)
})

it("shares one load of the team's projects, and drops it with the team", async () => {
  const projects = [{ ownerType: 'team' }, { ownerType: 'personal' }] as CloudProjectPreview[]
  const ask = vi.fn<PlatformApi['getWorkspaceCloudProjectPreviews']>(async () => ({
    success: true,
    result: { schemaVersion: 1, projects },
  }))
  installFakeBridge({ getWorkspaceCloudProjectPreviews: ask })
  await Promise.all([loadWorkspaceCloudProjectPreviews(), loadWorkspaceCloudProjectPreviews({ force: true })])
  setSharedCloudSession(inTeam('held'))
  expect(await loadWorkspaceCloudProjectPreviews()).toHaveLength(1)
  expect(ask).toHaveBeenCalledTimes(1)

  const late = loadWorkspaceCloudProjectPreviews({ force: true })
  setSharedCloudSession(inTeam('other'))
  await late
  expect(sharedCloudProjectPreviews.value).toEqual([])
})

it("hides only what is synced with the copy of another of the account's teams", () => {
  const foreign = { cloudProjectId: 'cloud', ownerType: 'team', ownerId: 'other' } as const
  const bindings = [
    { ...foreign, localProjectId: 'foreign' },
    { ...foreign, localProjectId: 'left', ownerId: 'left' },
    { ...foreign, localProjectId: 'own', ownerId: 'mine' },
    { ...foreign, localProjectId: 'local', syncMode: 'local-only' },
    { ...foreign, localProjectId: 'personal', ownerType: 'personal' },
  ] as const
  const projects = ['foreign', 'left', 'own', 'local', 'personal', 'unbound'].map((id) => ({ id }))
  const memberships = ['mine', 'other'].map((teamId) => ({ organizationId: 'organization', teamId }))
  const shownIn = (activeTeamId: string) =>
    filterProjectsForActiveTeam(projects, bindings, { activeTeamId, memberships })
  expect(shownIn('mine')).toEqual(projects.slice(1))
  expect(shownIn(' ')).toEqual(projects)
})

it('asks before a change of the team ends running work, tells why it ended, and sends what the old team could not', async () => {
  const schedule = vi.fn<PlatformApi['scheduleWorkspaceCloudSync']>(async () => ({ success: true }))
  const { store } = await startStore(libraryOf(1), {
    setDuskmereScope: async () => ({ success: true, result: inTeam('other') }),
    scheduleWorkspaceCloudSync: schedule,
  })
  const ask = vi.fn<(question: unknown) => Promise<boolean>>().mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  const told = vi.fn()
  const onCancel = vi.fn()
  store.onNotice(told)
  store.registerManualTask({ key: 'draft', kind: 'chapter-draft', label: 'AI 生成初稿', onCancel })

  expect(await switchActiveTeam(store, 'organization::other', ask)).toBe(false)
  expect(sharedCloudSession.value?.activeTeamId).toBe('held')
  await switchActiveTeam(store, 'organization::other', ask)
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ content: expect.stringContaining('“AI 生成初稿”') }))
  expect(schedule).toHaveBeenCalledExactlyOnceWith({ reason: 'startup-pending', immediate: true })

  payerChanges.call()
  expect(onCancel).toHaveBeenCalledExactlyOnceWith(PAYER_CHANGED)
  expect(told).toHaveBeenCalledExactlyOnceWith(`“AI 生成初稿”：${PAYER_CHANGED}`)
})

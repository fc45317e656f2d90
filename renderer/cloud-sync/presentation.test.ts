import { expect, it } from 'vitest'
import { resolveCloudProjectSyncPresentation, type SyncPresentationContext } from './presentation'
import { boundProject } from './testing'

type Entry = Parameters<typeof boundProject>[0]

it.each<[Entry, SyncPresentationContext, string]>([
  [{ cloudProjectId: '', lastError: '断网', pendingAutomaticEntities: 2 }, {}, '仅本机'],
  [{ cloudProjectId: '', status: 'unknown', backgroundSyncState: 'unknown' }, {}, '云端没有这个项目'],
  [{ syncMode: 'local-only', ownerId: 'other' }, {}, '仅本机工作'],
  [{ ownerId: 'left', lastError: '断网' }, { isLeft: true }, '仅本机工作'],
  [{}, { activeTeamId: undefined }, '同步已暂停'],
  [{ status: 'archived', ownerId: 'other' }, {}, '同步已暂停'],
  [{ status: 'archived', conflictCount: 1, lastError: '断网' }, {}, '云项目在回收站'],
  [{ conflictCount: 1, lastError: '断网' }, { syncing: true }, '有内容差异'],
  [{ backgroundSyncState: 'conflict' }, {}, '正在自动同步'],
  [{ lastError: '断网', pendingAutomaticEntities: 1 }, { syncing: true }, '同步失败'],
  [{ pendingAutomaticEntities: 1 }, { syncing: true, online: false }, '同步中'],
  [{ pendingAutomaticEntities: 1 }, { online: false }, '等待联网'],
  [{ backgroundSyncState: 'pending' }, {}, '等待后台同步'],
  [{}, { online: false }, '团队云正常'],
  [{ ownerType: 'personal', ownerId: 'me' }, { activeTeamId: undefined }, '已同步'],
])('%o with %o reads %s', (entry, context, label) => {
  const presentation = resolveCloudProjectSyncPresentation(boundProject(entry), { activeTeamId: 'mine', ...context })
  expect(presentation.label).toBe(label)
})

it("shows the host's error word for word, and a sentence of its own without one", () => {
  const detailOf = (entry: Entry) =>
    resolveCloudProjectSyncPresentation(boundProject(entry), { activeTeamId: 'mine' }).detail
  expect(detailOf({ lastError: '团队云暂时不可用' })).toBe('团队云暂时不可用')
  expect(detailOf({ backgroundSyncState: 'error' })).toBe('后台同步暂时失败，本机内容仍然安全')
})

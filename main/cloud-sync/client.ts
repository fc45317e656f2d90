/*
 * Turns typed requests into calls to the cloud's workspace sync and its answers into partial
 * objects. Each operation builds a path, sends it through the given fetch and hands the response
 * to a JSON reader together with the words to use on failure; the realtime stream alone skips the
 * reader. Pushing a patch has checks in front of it, one of which may itself ask the cloud for its
 * capabilities.
 */
import type { CloudFetch, CloudFetchOptions } from '@main/cloud/fetch'
import type { CloudRequestInit } from '@main/cloud/transport/request'
import { WORKSPACE_SYNC_PATH } from '@main/cloud/transport/routing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import type { CloudScope } from '@shared/cloud/types'
import type { WorkspaceCloudSyncContract } from '@shared/cloud-sync/contract'
import type { EntityTarget } from '@shared/cloud-sync/entity-types'
import { assertTeamWorkspacePatchAllowed } from '@shared/cloud-sync/scopes'
import type {
  BootstrapAnswer,
  CloudWorkspaceProjectChanges,
  CommitAssetAnswer,
  CommitAssetRequest,
  HistoriesAnswer,
  ImportLocalProjectAnswer,
  ImportLocalProjectRequest,
  PatchAnswer,
  PatchRequest,
  ResolveConflictAnswer,
  ResolveConflictRequest,
  SignUploadAnswer,
  SignUploadRequest,
} from '@shared/cloud-sync/wire'
import { asList, finiteNumber, type UnknownRecord } from '@shared/values'
import { readCloudJson, readOptionalCloudJson } from './answers'
import { createWorkspaceSyncContract } from './contract'

export interface BootstrapRequest {
  ownerType?: CloudOwnerType
  includeArchived?: boolean
}

/**
 * `sinceRevision` and `cursor` are independent: when both are given, both are sent.
 */
export interface ChangesRequest {
  cloudProjectId: string
  sinceRevision?: number
  cursor?: string
  ownerType?: CloudOwnerType
  targetedEntities?: readonly EntityTarget[]
}

interface ProjectRequest {
  cloudProjectId: string
  ownerType?: CloudOwnerType
}

/**
 * A value that is undefined, false or empty means that the parameter is left out, which lets
 * callers write conditions inline.
 */
type Query = [name: string, value: string | undefined | false][]

/**
 * Without any given value the path comes back bare, with no question mark. Values are encoded
 * here, so callers must pass them raw.
 */
function withQuery(path: string, query: Query): string {
  const given = query.filter((entry): entry is [string, string] => Boolean(entry[1]))
  return given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path
}

/**
 * Pairs are trimmed, and one that is blank on both sides shrinks to `:` and is dropped. A
 * half-blank pair such as `asset:` stays. No targets give an empty text, which `withQuery` then
 * leaves out.
 */
function targetList(targets: readonly EntityTarget[]): string {
  const pairs = targets.map(({ entityType, entityId }) => `${entityType.trim()}:${entityId.trim()}`)
  return pairs.filter((pair) => pair !== ':').join(',')
}

/**
 * The id is escaped so that a slash in it cannot open another segment: `a/b` with `changes` gives
 * `projects/a%2Fb/changes`. `rest` goes in as it is, so ids inside it must be escaped by the
 * caller.
 */
const projectPath = (cloudProjectId: string, rest: string) => `projects/${encodeURIComponent(cloudProjectId)}/${rest}`

export type WorkspaceSyncClient = ReturnType<typeof createWorkspaceSyncClient>

/**
 * One operation per endpoint of the cloud's workspace sync. None keeps state or repeats itself, and what an answer holds
 * is as the cloud sent it: any member may be missing.
 */
export function createWorkspaceSyncClient(cloudFetch: CloudFetch) {
  // The path is appended directly to the prefix, so it must not begin with a slash.
  const send = (path: string, init?: CloudRequestInit, options?: CloudFetchOptions) =>
    cloudFetch(WORKSPACE_SYNC_PATH + path, init, options)

  const post = (path: string, body: object, options?: CloudFetchOptions) =>
    send(path, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }, options)

  // The one place where the cloud's word is taken for the form of its answers.
  const read = async <Answer>(response: Promise<Response>, failureText: string) =>
    (await readCloudJson(await response, failureText)) as Partial<Answer>

  // Gets a function instead of an answer, so creating a client sends nothing. The capabilities are
  // requested when one of the contract's checks needs them.
  const contract = createWorkspaceSyncContract(() =>
    read<WorkspaceCloudSyncContract>(send('capabilities'), '读取团队云同步协议失败'),
  )

  // For operations whose success may come with an empty body, which yields an empty object here
  // where `read` would fail.
  const readOptional = async (response: Promise<Response>, failureText: string): Promise<UnknownRecord> =>
    readOptionalCloudJson(await response, failureText)

  return {
    ...contract,

    bootstrapCloudWorkspaceSync({ ownerType, includeArchived }: BootstrapRequest) {
      // Archived works are requested with `1`; false and undefined both leave the parameter out,
      // so no `0` is ever sent.
      const path = withQuery('bootstrap', [
        ['ownerType', ownerType],
        ['includeArchived', includeArchived === true && '1'],
      ])
      return read<BootstrapAnswer>(send(path), '读取云端作品失败')
    },

    /** The work goes to the account and the team that are active when this arrives, so it names those it is meant for. */
    importLocalCloudWorkspaceProject: (request: ImportLocalProjectRequest, expectedScope?: CloudScope) =>
      read<ImportLocalProjectAnswer>(
        post('projects/import-local', request, { expectedScope }),
        '上传本地作品到云端失败',
      ),

    /** One page of changes. */
    fetchCloudWorkspaceProjectChanges(request: ChangesRequest) {
      // A revision of 0, the default, sends no `sinceRevision`, while 7 sends `sinceRevision=7`.
      const { cloudProjectId, sinceRevision = 0, cursor, ownerType, targetedEntities = [] } = request
      const path = withQuery(projectPath(cloudProjectId, 'changes'), [
        ['sinceRevision', sinceRevision > 0 && String(sinceRevision)],
        ['cursor', cursor],
        ['ownerType', ownerType],
        ['entities', targetList(targetedEntities)],
      ])
      return read<CloudWorkspaceProjectChanges>(send(path), '读取云端作品增量失败')
    },

    /** The answer comes unread, whatever its status. */
    openCloudWorkspaceRealtimeStream(request: { cloudProjectId: string; cursor?: string; signal?: AbortSignal }) {
      // The caller has to check the status and consume the body, and can end the stream through
      // `signal`.
      const { cloudProjectId, cursor, signal } = request
      const path = withQuery(projectPath(cloudProjectId, 'realtime'), [['cursor', cursor]])
      return send(path, { headers: { Accept: 'text/event-stream' }, signal })
    },

    fetchCloudWorkspaceProjectHistories({ cloudProjectId, ownerType }: ProjectRequest) {
      const path = withQuery(projectPath(cloudProjectId, 'histories'), [['ownerType', ownerType]])
      return read<HistoriesAnswer>(send(path), '读取云端历史版本失败')
    },

    restoreCloudWorkspaceProjectHistory(request: ProjectRequest & { historyId: string }) {
      const { cloudProjectId, historyId, ownerType } = request
      // The history id lies inside `rest`, which `projectPath` does not escape, so it is escaped
      // here. An undefined `ownerType` vanishes in the JSON, leaving an empty object as the body.
      const path = projectPath(cloudProjectId, `histories/${encodeURIComponent(historyId)}/restore`)
      return readOptional(post(path, { ownerType }), '恢复云端历史版本失败')
    },

    archiveCloudWorkspaceProject: ({ cloudProjectId, ownerType }: ProjectRequest) =>
      readOptional(post(projectPath(cloudProjectId, 'archive'), { ownerType }), '归档团队云作品失败'),

    unarchiveCloudWorkspaceProject: ({ cloudProjectId, ownerType }: ProjectRequest) =>
      readOptional(post(projectPath(cloudProjectId, 'unarchive'), { ownerType }), '恢复团队云作品失败'),

    /** Refuses, unsent, what a team's patch must not hold and what the cloud cannot store. */
    async pushCloudWorkspaceProjectPatch(cloudProjectId: string, request: PatchRequest) {
      const { changes, ownerType, writeScope } = request
      // Comes first because it needs no network: a team patch outside its scope is refused before
      // the capabilities are asked for. Patches of any other owner skip this check.
      if (ownerType === 'team') assertTeamWorkspacePatchAllowed({ scope: writeScope, changes })
      // A single association among the changes is enough to hold back the whole patch until the
      // contract allows it. Patches without one go out with no question about capabilities.
      if (changes.some(({ entityType }) => entityType === 'chapter_asset_association')) {
        await contract.assertChapterAssetAssociationCloudWriteCompatible()
      }
      const answer = await read<PatchAnswer>(
        post(projectPath(cloudProjectId, 'patch'), request),
        '推送云端作品增量失败',
      )
      // Reached only when the answer could be read, since a failed read throws before it.
      // `accepted` is null when the answer holds no such list, which keeps that apart from an
      // empty list with 0; missing conflicts count as 0.
      console.info('[workspace-sync] cloud patch acknowledged', {
        cloudProjectId,
        requested: changes.length,
        accepted: Array.isArray(answer.accepted) ? answer.accepted.length : null,
        conflicts: asList(answer.conflicts).length,
        revision: finiteNumber(answer.revision) ?? 0,
      })
      return answer
    },

    // Takes `resolution` alone out of the request, so other members that a caller passes are not
    // sent.
    resolveCloudWorkspaceConflict: (conflictId: string, { resolution }: ResolveConflictRequest) =>
      read<ResolveConflictAnswer>(
        post(`conflicts/${encodeURIComponent(conflictId)}/resolve`, { resolution }),
        '记录同步确认结果失败',
      ),

    signCloudWorkspaceAssetUpload: (request: SignUploadRequest) =>
      read<SignUploadAnswer>(post('assets/sign-upload', request), '申请云端资源上传凭证失败'),

    commitCloudWorkspaceAsset: (request: CommitAssetRequest) =>
      read<CommitAssetAnswer>(post('assets/commit', request), '提交云端资源记录失败'),
  }
}

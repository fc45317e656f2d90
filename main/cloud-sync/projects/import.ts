import { randomUUID } from 'node:crypto'
import { failureText } from '@main/channels/envelope'
import type { SqliteDatabase } from '@main/support/sqlite'
import { cellText } from '@main/workspace/rows/codec'
import { statement } from '@main/workspace/rows/statements'
import type { AnswerOf, RequestOf } from '@shared/channels'
import type { CloudImportProgress, CloudOwnerType, WorkspaceCloudSyncOverview } from '@shared/cloud/project-sync'
import { cloudScopeOf } from '@shared/cloud/scope'
import type { CloudScope } from '@shared/cloud/types'
import { JOIN_UNCONFIRMED, TITLE_UNCONFIRMED } from '@shared/cloud-sync/binding'
import { verifyCanonicalChapterManifest } from '@shared/cloud-sync/canonical-chapters'
import { WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION } from '@shared/cloud-sync/contract'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey, type SyncedEntityType } from '@shared/cloud-sync/entity-types'
import type {
  CanonicalChapterManifest,
  CloudImportOutcome,
  WorkspaceCloudAssetIntegrityIssue,
} from '@shared/cloud-sync/outcomes'
import { asText, errorCode, finiteNumber, isOneOf, nowIso, trimmedText } from '@shared/values'
import { fetchAllCloudWorkspaceProjectChanges } from '../all-changes'
import { backUpBeforeCloudSync } from '../backup'
import type { CloudSyncContext } from '../context'
import { buildLentDocuments } from '../entities/lent-documents'
import { noteListOrderOfCloud, readListOrder } from '../entities/list-order'
import { readStoredRecords } from '../entities/stored-records'
import {
  collectWorkspaceCloudAssetIntegrityIssues,
  dataFileExists,
  isOptionalFile,
  listWorkspaceAssetCandidates,
} from '../files/candidates'
import { shownNamesOfFiles } from '../files/shown-names'
import type { UploadOptions, UploadProgress } from '../files/upload'
import { pullCloudChangesForBoundProject } from '../pull/pull'
import { readWorkspaceCloudProjectBinding } from '../state/binding'
import { readWorkspaceCloudSyncOverview } from '../state/overview'
import { notePublishedBook } from '../state/own-texts'
import { forgetFormerCloud, markProjectSyncError } from '../state/project-marks'
import { noteSent, readSent } from '../state/sent'
import { markProjectImported } from '../state/settled'
import { recordWorkspaceSyncSnapshot } from '../state/snapshots'
import { readCloudProjects } from './previews'
import { assertMayJoin, assertNoNamesake } from './same-work'

/** What a project must have some of to be more than a title. */
const CORE_TYPES: SyncedEntityType[] = [
  'worldview_entry',
  'character',
  'prop_item',
  'organization',
  'character_relationship',
  'organization_membership',
  'scene_location',
  'inspiration_entry',
  'outline_volume',
  'outline_item',
  'chapter',
  'chapter_version',
  'workflow_document',
  'plot_thread',
]

export const countWorkspaceCoreEntities = (db: SqliteDatabase, projectId: string): number =>
  readStoredRecords(db, projectId, new Map(CORE_TYPES.map((type) => [type, undefined]))).length

/** After an answer that was lost, the cloud has what was sent then. What was written here since is yet to go. */
function asSentBefore(
  sent: readonly WorkspaceCloudEntity[],
  remote: readonly WorkspaceCloudEntity[],
  wasSentBefore: (entity: WorkspaceCloudEntity) => boolean,
): readonly WorkspaceCloudEntity[] {
  const arrived = remote.filter(wasSentBefore)
  if (arrived.length === 0) return sent
  const others = new Set(remote.filter((entity) => !arrived.includes(entity)).map(entityKey))
  return [...arrived, ...sent.filter((entity) => others.has(entityKey(entity)))]
}

/** Of files that are lost. */
const MOST_NAMES = 3

const TEAM_CHANGED = '账号或团队已切换，作品没有加入团队云。请确认当前团队后重新加入'
const ID_TAKEN = '云端有另一部作品与它编号相同，因此没有加入。请先导出项目归档并导入为新作品，再让它加入'

type Answer = AnswerOf<'importLocalCloudProject'>
type Outcome = CloudImportOutcome & { overview: WorkspaceCloudSyncOverview }

/** What the other parts of the synchronization do for an import. */
export interface ImportSteps {
  /** Fails when a file failed, after all were tried. */
  uploadFilesOfProject(projectId: string, options: UploadOptions): Promise<void>
}

const refusal = (error: string): Answer => ({ success: false, error })

/** One import at a time for each project, since it holds the project's lock. */
export function createProjectImport(context: CloudSyncContext, steps: ImportSteps) {
  const { afterRuns, channels, client, cloud, workspace } = context

  async function resolveRequestedWorkspaceCloudOwnerType(requested: unknown): Promise<CloudOwnerType> {
    if (requested === 'personal') return 'personal'
    if (!(await cloud.activeWorkspaceTeamId())) throw new Error('请先在设置里选择团队，再发布到团队云。')
    return 'team'
  }

  function progressOf(projectId: string) {
    const operationId = randomUUID()
    let counts = { completed: 0, total: 0, failed: 0 }
    let stage: CloudImportProgress['importStage'] | undefined
    const report = (importStage: CloudImportProgress['importStage'], progress: Partial<UploadProgress> = {}) => {
      stage = importStage
      const { completed, total, failed, ...rest } = { ...counts, ...progress }
      counts = { completed, total, failed }
      channels.broadcast('onWorkspaceCloudSyncStatus', {
        projectId,
        phase: 'import-progress',
        operationId,
        importStage,
        ...counts,
        ...rest,
      })
    }
    /** The files tell of their own end. */
    function endBeforeFiles(error: string): void {
      if (isOneOf(stage, ['preparing', 'structure-uploaded'])) report('failed', { error })
    }
    return { operationId, report, endBeforeFiles }
  }

  /** The cloud is read back whole: only then does the user hear that everything has arrived. */
  async function verifyImportedChapters(
    sent: readonly WorkspaceCloudEntity[],
    request: { cloudProjectId: string; ownerType: CloudOwnerType },
    wasSentBefore: (entity: WorkspaceCloudEntity) => boolean = () => false,
  ): Promise<CanonicalChapterManifest> {
    const { entities } = await fetchAllCloudWorkspaceProjectChanges(client, request)
    const manifest = verifyCanonicalChapterManifest(asSentBefore(sent, entities, wasSentBefore), entities)
    if (manifest.verified) return manifest
    const grouped = (count: number) => count.toLocaleString('zh-CN')
    throw new Error(
      `团队云上传验收失败：本机 ${manifest.localChapterCount} 集/${grouped(manifest.localWordCount)} 字，` +
        `云端回读 ${manifest.remoteChapterCount} 集/${grouped(manifest.remoteWordCount)} 字；` +
        `缺少 ${manifest.missingCount} 集、内容不一致 ${manifest.changedCount} 集、多出 ${manifest.extraCount} 集。` +
        '项目已保留云端绑定，请进入正文页点击“更新全部团队版”继续补齐。',
    )
  }

  /** Until none is missing, each later run of the project tells it again when there are more or fewer. */
  function tellOfMissingFiles(
    db: SqliteDatabase,
    projectId: string,
    report: ReturnType<typeof progressOf>['report'],
    told?: number,
  ): WorkspaceCloudAssetIntegrityIssue[] {
    const localFileExists = dataFileExists(workspace.dataDirectory)
    const issues = collectWorkspaceCloudAssetIntegrityIssues(db, projectId, { localFileExists }).filter(
      (issue) => issue.localFileExists || !isOptionalFile(issue.kind),
    )
    if (issues.length === told) return issues
    const total = listWorkspaceAssetCandidates(db, projectId).length
    const counts = { completed: Math.max(0, total - issues.length), total, failed: issues.length }
    const lost = issues.filter((issue) => !issue.localFileExists)
    const names = shownNamesOfFiles(db, projectId, lost.slice(0, MOST_NAMES)).join('、')
    const error = names && `本机找不到：${names}${lost.length > MOST_NAMES ? ` 等 ${lost.length} 个文件` : ''}`
    report(issues.length > 0 ? 'import-pending-assets' : 'completed', { ...counts, ...(error && { error }) })
    if (issues.length === 0) afterRuns.delete(projectId)
    else afterRuns.set(projectId, (db) => tellOfMissingFiles(db, projectId, report, issues.length))
    return issues
  }

  async function uploadLocalAssetsAndAwait(
    projectId: string,
    { operationId, report }: ReturnType<typeof progressOf>,
  ): Promise<WorkspaceCloudAssetIntegrityIssue[]> {
    const db = await workspace.ensureWorkspaceDb()
    const candidates = listWorkspaceAssetCandidates(db, projectId)
    let total = candidates.length
    report('assets-uploading', { total, currentLabel: candidates[0]?.localPath })
    try {
      await steps.uploadFilesOfProject(projectId, {
        importOperationId: operationId,
        onProgress(progress) {
          total = progress.total
          report('assets-uploading', progress)
        },
      })
    } catch (error) {
      const reason = failureText(error, '上传资源失败')
      report('failed', { error: reason })
      throw new Error(`作品已加入团队云，有文件没传上去，稍后会自动再传。${reason}`, { cause: error })
    } finally {
      // The next run tries again what failed.
      context.schedule({ reason: 'import-assets-complete', projectId, immediate: true })
    }
    return tellOfMissingFiles(db, projectId, report)
  }

  function buildImportResult(result: Outcome): Answer {
    const { pendingAssetIssues } = result
    if (pendingAssetIssues.length === 0) return { success: true, result }
    const sourceMissing = pendingAssetIssues.filter(({ localFileExists }) => !localFileExists).length
    const invalidRemote = pendingAssetIssues.length - sourceMissing
    const details = [
      ...(sourceMissing > 0 ? [`${sourceMissing} 个本地文件不存在`] : []),
      ...(invalidRemote > 0 ? [`${invalidRemote} 个云端资源待补传`] : []),
    ].join('，')
    const error = `团队云首次同步未完成：${details}。项目已绑定云端，请补齐文件后再次点击同步。`
    return { success: false, error, result }
  }

  /** The cloud's work of the same id, which this one may then be joined with. */
  async function findSameWork(projectId: string, ownerType: CloudOwnerType, isConfirmed: boolean) {
    const works = await readCloudProjects(context, { ownerType })
    const known = works.find(({ localProjectId }) => localProjectId === projectId)
    if (known) await assertMayJoin(context, known, { isConfirmed, otherWork: ID_TAKEN })
    else if (!isConfirmed) await assertNoNamesake(context, projectId, works)
    return known
  }

  async function importProject(
    projectId: string,
    { ownerType, scope, isConfirmed }: { ownerType: CloudOwnerType; scope?: CloudScope; isConfirmed: boolean },
    progress: ReturnType<typeof progressOf>,
  ): Promise<Answer> {
    await client.assertCloudWorkspaceSyncContractCompatible()
    const foundFirst = await findSameWork(projectId, ownerType, isConfirmed)
    await backUpBeforeCloudSync(context)
    progress.report('preparing')

    const { entities, lent, listOrder, title, projectKind } = await workspace.inTurn((db) => {
      forgetFormerCloud(db, projectId)
      const row = statement(db, 'SELECT title, project_kind FROM projects WHERE id = ?').get(projectId) ?? {}
      return {
        entities: recordWorkspaceSyncSnapshot(db, projectId),
        lent: buildLentDocuments(db, projectId),
        listOrder: readListOrder(db, projectId),
        title: cellText(row.title),
        projectKind: cellText(row.project_kind),
      }
    })
    const db = await workspace.ensureWorkspaceDb()
    const wasSentBefore = readSent(db, projectId)
    noteSent(db, projectId, entities)
    const upload = {
      schemaVersion: WORKSPACE_CLOUD_SYNC_SCHEMA_VERSION,
      ownerType,
      localProjectId: projectId,
      title,
      projectKind,
      entities: [...entities, ...lent],
      listOrder,
      clientTime: nowIso(),
    }
    const answer = await client.importLocalCloudWorkspaceProject(upload, scope)
    progress.report('structure-uploaded')

    const cloudProjectId = trimmedText(answer.cloudProjectId)
    if (!cloudProjectId) throw new Error('作品没有传到团队云：云端没有确认。请重试')
    const binding = {
      cloudProjectId,
      ownerType: answer.ownerType ?? ownerType,
      ownerId: asText(answer.ownerId),
      revision: finiteNumber(answer.revision) ?? 0,
      cursor: asText(answer.cursor),
    }
    const overview = () => readWorkspaceCloudSyncOverview(db)
    if (answer.alreadyExists) {
      const known = foundFirst ?? (await findSameWork(projectId, ownerType, isConfirmed))
      if (known?.cloudProjectId !== cloudProjectId) throw new Error(TEAM_CHANGED)
      markProjectImported(db, projectId, { ...binding, revision: 0, cursor: '' })
      const request = { cloudProjectId, ownerType }
      const chapterVerification = await verifyImportedChapters(entities, request, wasSentBefore)
      const { conflicts } = await pullCloudChangesForBoundProject(context, cloudProjectId)
      const pendingAssetIssues = await uploadLocalAssetsAndAwait(projectId, progress)
      const recovered = { recoveredExistingImport: true, chapterVerification, pendingAssetIssues, conflicts }
      return buildImportResult({ import: answer, ...recovered, overview: overview() })
    }
    markProjectImported(db, projectId, binding, entities)
    noteListOrderOfCloud(db, projectId, listOrder)
    if (binding.ownerType === 'team') notePublishedBook(db, projectId, entities)
    const pendingAssetIssues = await uploadLocalAssetsAndAwait(projectId, progress)
    const chapterVerification = await verifyImportedChapters(entities, { cloudProjectId, ownerType })
    return buildImportResult({ import: answer, chapterVerification, pendingAssetIssues, overview: overview() })
  }

  return async function importLocalProject(request: RequestOf<'importLocalCloudProject'>): Promise<Answer> {
    const projectId = trimmedText(request.projectId)
    if (!projectId) return refusal('缺少本地项目 ID')
    if (request.userConfirmed !== true) return refusal('必须由用户明确确认后才能加入团队云')
    // The author may change the team while the upload is being prepared, but has agreed to this one.
    const session = await cloud.getDuskmerePublicSession()
    const scope = session ? cloudScopeOf(session) : undefined
    const teamId = trimmedText(request.teamId)
    if (teamId && teamId !== scope?.teamId) return refusal(TEAM_CHANGED)
    return context.withWorkspaceCloudProjectOperationLock(projectId, async () => {
      await workspace.flushWorkspace()
      const db = await workspace.ensureWorkspaceDb()
      const progress = progressOf(projectId)
      try {
        const ownerType = await resolveRequestedWorkspaceCloudOwnerType(request.ownerType)
        if (!statement(db, 'SELECT 1 FROM projects WHERE id = ?').get(projectId)) return refusal('未找到本地项目')
        if (countWorkspaceCoreEntities(db, projectId) === 0) {
          return refusal(
            '这个本地作品只有项目标题，没有完整的章节/角色/场景数据。请删除该团队版副本后，用“复制并发布”重新生成团队版。',
          )
        }
        if (readWorkspaceCloudProjectBinding(db, projectId)) return refusal('该作品已绑定云端，请使用推送变更')
        const isConfirmed = request.joinConfirmed === true
        return await importProject(projectId, { ownerType, scope, isConfirmed }, progress)
      } catch (error) {
        const isTeamChanged = errorCode(error) === 'CLOUD_SCOPE_CHANGED'
        const message = isTeamChanged ? TEAM_CHANGED : failureText(error, '上传本地作品到云端失败')
        progress.endBeforeFiles(message)
        if (isOneOf(errorCode(error), [JOIN_UNCONFIRMED, TITLE_UNCONFIRMED])) throw error
        markProjectSyncError(db, projectId, message)
        return refusal(message)
      }
    })
  }
}

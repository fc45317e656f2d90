/*
 * Offers the cloud's team production endpoints as typed calls. Most calls pass through send or
 * tell, which check the capability first, then make the request, turn a refusal into a
 * CloudWorkspaceHttpError and read the answer. Board reads, lease claims and single renewals are
 * joined while they overlap. The batch renewal reads the capability itself, because it has to
 * choose between the batch endpoint and renewing one by one.
 */
import type { CloudFetch } from '@main/cloud/fetch'
import { singleFlightPerKey } from '@main/cloud/session/single-flight'
import { WORKSPACE_SYNC_PATH } from '@main/cloud/transport/routing'
import type { WorkspaceCloudSyncContract } from '@shared/cloud-sync/contract'
import {
  evaluateTeamProductionCapabilities,
  supportsOptimizedTeamProductionRealtime,
  type TeamProductionBoard,
  type TeamProductionLease,
  type TeamProductionLeaseGrant,
  type TeamProductionRevision,
  type TeamProductionWorkItem,
} from '@shared/cloud-sync/production'
import { asRecord, errorMessage, finiteNumber, type UnknownRecord } from '@shared/values'
import { CloudWorkspaceHttpError, readCloudErrorDetails, readCloudJson, readOptionalCloudJson } from '../answers'
import type { PublishedRevision } from './revisions'

/**
 * A judgement, not an error: the board uses it to show a read-only state, while
 * assertTeamProductionCloudCapability turns it into a throw.
 */
export interface TeamProductionCapability {
  ready: boolean
  protocolVersion: number
  /**
   * Taken from the contract as a whole, unlike protocolVersion, which is the one of team
   * production; 0 when the contract states no finite number.
   */
  workspaceProtocolVersion: number
  canonicalImageCollections: boolean
  /** What the cloud lacks. */
  missing: string[]
  /**
   * Decides whether leases are renewed with one batch request.
   */
  optimizedRealtime: boolean
}

/**
 * What a call on a held lease has to present: the id, the resource and the fencing token that came
 * with the grant.
 */
type LeaseNames = Pick<TeamProductionLease, 'leaseId' | 'resourceKey' | 'fencingToken'>

interface OfLease {
  cloudProjectId: string
  lease: LeaseNames
}

interface LostLease {
  leaseId: string
  resourceKey: string
  reason: string
}

/**
 * When leases are renewed one by one, each lease asked for lands in exactly one of the two lists.
 */
interface BatchHeartbeat {
  leases: TeamProductionLease[]
  lost: LostLease[]
}

interface OfProject {
  cloudProjectId: string
}

interface OfWorkItem extends OfProject {
  workItemId: string
}

type NewWorkItem = OfProject &
  Pick<TeamProductionWorkItem, 'chapterId' | 'stage' | 'targetType' | 'targetId' | 'title' | 'inputVersions'> & {
    resourceKey: string
  }
/**
 * Fields left undefined vanish when the body is made into JSON, so the cloud sees only the changes
 * that the caller has set.
 */
type CloudWorkItemUpdate = OfWorkItem & { status?: string; assigneeUserId?: string; reason?: string }

interface LeaseClaim extends OfProject {
  /** The local one. */
  projectId: string
  resourceKey: string
}

type NewRevision = OfWorkItem &
  Pick<TeamProductionRevision, 'outputKind' | 'targetType' | 'targetId' | 'baseRevision' | 'payload' | 'payloadHash'>

/**
 * The idempotency key comes from the caller and is passed on as it is; none is made up here.
 */
interface CloudPublication extends OfWorkItem {
  revisionId: string
  baseRevision: number
  lease: LeaseNames
  idempotencyKey: string
}

interface NewComment extends OfProject {
  revisionId: string
  parentId?: string
  targetType: string
  targetId: string
  anchor: UnknownRecord
  body: string
}

interface MemberUpdate {
  teamId: string
  userId: string
  role: string | null
  disciplines: string[]
}

interface TeamProductionClientDeps {
  cloudFetch: CloudFetch
  fetchCloudWorkspaceSyncContract(): Promise<WorkspaceCloudSyncContract>
  /** `VQ_TEAM_PRODUCTION_V1` "0" turns team production off. */
  env?: NodeJS.ProcessEnv
}

/** It stands in the place of the one that is kept here, and may carry more. */
type CloudTeamProductionBoard = Omit<TeamProductionBoard, 'revisions'> & Partial<Pick<TeamProductionBoard, 'revisions'>>

export type TeamProductionClient = ReturnType<typeof createTeamProductionClient>

/**
 * Encodes an id as a single path segment: "a/b" becomes "a%2Fb" and cannot change which endpoint
 * is addressed.
 */
const at = (id: string) => encodeURIComponent(id)
const projectPath = (cloudProjectId: string) => `${WORKSPACE_SYNC_PATH}projects/${at(cloudProjectId)}/collaboration`
const membersPath = (teamId: string) => `${WORKSPACE_SYNC_PATH}teams/${at(teamId)}/collaboration-members`
/**
 * Callers may pass whole lease records; this keeps the batch body to the three fields.
 */
const namesOf = ({ leaseId, resourceKey, fencingToken }: LeaseNames) => ({ leaseId, resourceKey, fencingToken })

/** Fails with the cloud's own sentence. */
async function assertAccepted(response: Response, fallback: string): Promise<void> {
  const { ok, status } = response
  // An accepted response returns with its body unread, because a body can be read only once and
  // the caller still needs it.
  if (ok) return
  // The fallback serves when the cloud gives no message of its own; a bare 500 on the board reads
  // "读取团队制作台失败（HTTP 500）".
  const { message, code } = await readCloudErrorDetails(response, `${fallback}（HTTP ${status}）`)
  throw new CloudWorkspaceHttpError(message, { status, code })
}

/** The cloud's service for the work of a team on one project. It repeats nothing by itself. */
export function createTeamProductionClient({
  cloudFetch,
  fetchCloudWorkspaceSyncContract,
  env = {},
}: TeamProductionClientDeps) {
  async function readTeamProductionCloudCapability(): Promise<TeamProductionCapability> {
    // Only the exact text "0" switches the feature off. The check comes before the contract is
    // fetched, so nothing is asked of the cloud then. The environment must be handed in: the
    // default is an empty object, not the process's own.
    if (env.VQ_TEAM_PRODUCTION_V1 === '0') {
      return {
        ready: false,
        protocolVersion: 0,
        workspaceProtocolVersion: 0,
        canonicalImageCollections: false,
        missing: ['desktop:teamProductionV1'],
        optimizedRealtime: false,
      }
    }
    // Asked for on every call and not remembered in this client, so a change in what the contract
    // states takes effect with the next call.
    const { capabilities } = await fetchCloudWorkspaceSyncContract()
    const { teamProduction, protocolVersion, canonicalImageCollections } = asRecord(capabilities)
    const judgement = evaluateTeamProductionCapabilities(teamProduction)
    return {
      ready: judgement.compatible,
      protocolVersion: judgement.protocolVersion,
      workspaceProtocolVersion: finiteNumber(protocolVersion) ?? 0,
      canonicalImageCollections: canonicalImageCollections === true,
      missing: judgement.missing,
      optimizedRealtime: supportsOptimizedTeamProductionRealtime(teamProduction),
    }
  }

  async function assertTeamProductionCloudCapability(): Promise<number> {
    // The refusal lists what is lacking, such as "workItems、leases", or the desktop switch when
    // the feature is turned off here.
    const { ready, protocolVersion, missing } = await readTeamProductionCloudCapability()
    if (ready) return protocolVersion
    throw new Error(`团队制作云端协议尚未升级，正文和画布保持只读。缺少：${missing.join('、')}`)
  }

  async function request(method: string, path: string, fallback: string, body?: object): Promise<Response> {
    // Without a body this is undefined and spreads to nothing, so a GET carries neither content
    // header nor body.
    const content = body && {
      headers: { 'Content-Type': 'application/json; charset=utf-8' },
      body: JSON.stringify(body),
    }
    const response = await cloudFetch(path, { method, ...content })
    await assertAccepted(response, fallback)
    return response
  }

  // The one place where the cloud's word is taken for the form of its answers.
  async function send<Answer = UnknownRecord>(method: string, path: string, fallback: string, body?: object) {
    // The capability comes first, so an unsuited cloud is never sent the actual request; the price
    // is a look at the contract for each call.
    await assertTeamProductionCloudCapability()
    return (await readCloudJson(await request(method, path, fallback, body), fallback)) as Answer
  }

  /** For what may be answered with nothing. */
  async function tell(method: string, path: string, fallback: string, body: object): Promise<void> {
    // Same order as send, but an empty answer is no error here, and whatever is returned is
    // dropped.
    await assertTeamProductionCloudCapability()
    await readOptionalCloudJson(await request(method, path, fallback, body), fallback)
  }

  const leasePath = ({ cloudProjectId, lease }: OfLease) => `${projectPath(cloudProjectId)}/leases/${at(lease.leaseId)}`

  // Joined by project and lease. The one-by-one renewal uses this same function, so it also shares
  // a request with a single renewal of the lease that is under way.
  const heartbeatCloudTeamProductionLease = singleFlightPerKey(
    ({ cloudProjectId, lease }: OfLease) => `${cloudProjectId}:${lease.leaseId}`,
    (named: OfLease) => {
      const { resourceKey, fencingToken } = named.lease
      const path = `${leasePath(named)}/heartbeat`
      return send<TeamProductionLease>('POST', path, '续期团队编辑租约失败', { resourceKey, fencingToken })
    },
  )

  async function heartbeatOneByOne(cloudProjectId: string, leases: readonly LeaseNames[]): Promise<BatchHeartbeat> {
    const renewed: TeamProductionLease[] = []
    const lost: LostLease[] = []
    // Waits for all of them and does not reject when one does, so a refused lease cannot hide
    // those that were renewed.
    const outcomes = await Promise.allSettled(
      leases.map((lease) => heartbeatCloudTeamProductionLease({ cloudProjectId, lease })),
    )
    for (const [position, outcome] of outcomes.entries()) {
      // The outcomes keep the order of the input, which is how a rejection, carrying no lease
      // itself, is matched to its lease.
      const { leaseId, resourceKey } = leases[position]!
      // Any rejection counts as not renewed, whether the cloud refused or could not be reached;
      // the reason is the error's text.
      if (outcome.status === 'fulfilled') renewed.push(outcome.value)
      else lost.push({ leaseId, resourceKey, reason: errorMessage(outcome.reason, 'heartbeat-failed') })
    }
    return { leases: renewed, lost }
  }

  return {
    readTeamProductionCloudCapability,
    assertTeamProductionCloudCapability,

    /** Who is who in the project, the signed-in user among them, and its work. */
    fetchCloudTeamProductionBoard: singleFlightPerKey(
      (cloudProjectId: string) => cloudProjectId,
      (cloudProjectId) =>
        send<CloudTeamProductionBoard>('GET', `${projectPath(cloudProjectId)}/board`, '读取团队制作台失败'),
    ),

    // The whole item is the body, so the cloud project id goes out both in the path and in the
    // JSON.
    createCloudTeamProductionWorkItem: (item: NewWorkItem) =>
      send<TeamProductionWorkItem>(
        'POST',
        `${projectPath(item.cloudProjectId)}/work-items`,
        '创建团队制作工作单失败',
        item,
      ),

    // The two ids go into the path only; the rest is the change itself.
    updateCloudTeamProductionWorkItem({ cloudProjectId, workItemId, ...update }: CloudWorkItemUpdate) {
      const path = `${projectPath(cloudProjectId)}/work-items/${at(workItemId)}`
      return send<TeamProductionWorkItem>('PATCH', path, '更新团队制作工作单失败', update)
    },

    acquireCloudTeamProductionLease: singleFlightPerKey(
      ({ cloudProjectId, resourceKey }: LeaseClaim) => `${cloudProjectId}:${resourceKey}`,
      ({ cloudProjectId, ...claim }) =>
        send<TeamProductionLeaseGrant>(
          'POST',
          `${projectPath(cloudProjectId)}/leases/acquire`,
          '获取团队编辑租约失败',
          claim,
        ),
    ),

    heartbeatCloudTeamProductionLease,

    /** The leases that the cloud has renewed, and those that it has not. */
    async heartbeatCloudTeamProductionLeasesBatch(
      cloudProjectId: string,
      leases: readonly LeaseNames[],
    ): Promise<BatchHeartbeat> {
      // With no leases to renew, not even the contract is fetched.
      if (leases.length === 0) return { leases: [], lost: [] }
      const { optimizedRealtime } = await readTeamProductionCloudCapability()
      // Also the way out when the feature is off: each single renewal then fails its own check,
      // and the leases come back as lost instead of the call throwing.
      if (!optimizedRealtime) return heartbeatOneByOne(cloudProjectId, leases)
      const fallback = '批量续期团队编辑租约失败'
      const path = `${projectPath(cloudProjectId)}/leases/heartbeat-batch`
      // Goes straight to request, since the capability has just been read. A refusal of the batch
      // as a whole throws and does not fall back to single renewals.
      const answer = await readCloudJson(
        await request('POST', path, fallback, { leases: leases.map(namesOf) }),
        fallback,
      )
      // A list that the cloud leaves out becomes empty, so callers can loop over both without
      // checking.
      return { leases: [], lost: [], ...answer }
    },

    // The token goes along in the body of the DELETE, so the cloud can tell this holder from a
    // later one.
    releaseCloudTeamProductionLease(named: OfLease) {
      const { resourceKey, fencingToken } = named.lease
      return tell('DELETE', leasePath(named), '释放团队编辑租约失败', { resourceKey, fencingToken })
    },

    // Needs no resource key or token, unlike a normal release: the lease is named by its id alone,
    // and a reason is given.
    forceReleaseCloudTeamProductionLease(cloudProjectId: string, leaseId: string, reason: string) {
      const path = `${projectPath(cloudProjectId)}/leases/${at(leaseId)}/force-release`
      return tell('POST', path, '强制释放团队编辑租约失败', { reason })
    },

    createCloudTeamProductionRevision({ cloudProjectId, workItemId, ...revision }: NewRevision) {
      const path = `${projectPath(cloudProjectId)}/work-items/${at(workItemId)}/revisions`
      return send<TeamProductionRevision>('POST', path, '创建团队制作候选版本失败', revision)
    },

    publishCloudTeamProductionRevision({ cloudProjectId, workItemId, lease, ...publication }: CloudPublication) {
      const path = `${projectPath(cloudProjectId)}/work-items/${at(workItemId)}/publish`
      // The lease is laid flat beside the revision, its base and the idempotency key, as the body
      // has no nested lease.
      const { leaseId, resourceKey, fencingToken } = lease
      const body = { ...publication, leaseId, resourceKey, fencingToken }
      return send<PublishedRevision>('POST', path, '发布团队制作版本失败', body)
    },

    fetchCloudTeamProductionComments(cloudProjectId: string, revisionId: string) {
      // An empty id leaves the query out and asks for the project's comments without a filter;
      // "r1" gives "?revisionId=r1".
      const query = revisionId && `?revisionId=${at(revisionId)}`
      return send('GET', `${projectPath(cloudProjectId)}/comments${query}`, '读取团队批注失败')
    },

    createCloudTeamProductionComment: (comment: NewComment) =>
      send('POST', `${projectPath(comment.cloudProjectId)}/comments`, '创建团队批注失败', comment),

    updateCloudTeamProductionComment: (cloudProjectId: string, commentId: string, status: string) =>
      send('PATCH', `${projectPath(cloudProjectId)}/comments/${at(commentId)}`, '更新团队批注失败', { status }),

    fetchCloudTeamProductionMembers: (teamId: string) => send('GET', membersPath(teamId), '读取团队制作成员失败'),

    // Here too the ids appear both in the path and in the body, because the member is sent whole.
    updateCloudTeamProductionMember: (member: MemberUpdate) =>
      send('PATCH', `${membersPath(member.teamId)}/${at(member.userId)}`, '更新团队制作成员失败', member),
  }
}

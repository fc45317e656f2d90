import { nameOfRecord } from '@shared/changes/record-texts'
import { isTooDeep } from '@shared/cloud-sync/depth'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import { entityKey } from '@shared/cloud-sync/entity-types'
import type { CloudImageDeletion, CloudProjectRecord, CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { asList, asText, finiteNumber } from '@shared/values'
import type { ChangesRequest, WorkspaceSyncClient } from './client'

const MAX_PAGES = 10_000
const ADVICE = '请稍后重试或联系支持处理。'

function note<Entry>(known: Map<string, Entry>, list: unknown, keyOf: (entry: Entry) => string): void {
  for (const entry of asList(list) as readonly Entry[]) known.set(keyOf(entry), entry)
}

/** Of a record that nobody can walk through only the name is left. Being no record, it is written nowhere. */
const withReadablePayload = (entity: WorkspaceCloudEntity): WorkspaceCloudEntity =>
  isTooDeep(entity.payload) ? { ...entity, payload: nameOfRecord(entity.payload) } : entity

/**
 * All pages of changes since a revision as one. What changes again while they are read comes a second time, and the later
 * word counts: a record that was deleted meanwhile must not come back.
 */
export async function fetchAllCloudWorkspaceProjectChanges(
  client: Pick<WorkspaceSyncClient, 'fetchCloudWorkspaceProjectChanges'>,
  request: ChangesRequest,
): Promise<CloudWorkspaceProjectChanges> {
  const projects = new Map<string, CloudProjectRecord>()
  const imageDeletions = new Map<string, CloudImageDeletion>()
  const entities = new Map<string, WorkspaceCloudEntity>()
  let { sinceRevision: revision = 0, cursor = '' } = request
  let isRestored = false
  for (let page = 0; page < MAX_PAGES; page++) {
    const answer = await client.fetchCloudWorkspaceProjectChanges({ ...request, sinceRevision: revision, cursor })
    isRestored ||= answer.isRestored === true
    note(projects, answer.projects, ({ cloudProjectId }) => cloudProjectId)
    note(imageDeletions, answer.imageDeletions, ({ assetId }) => assetId)
    note(entities, answer.entities?.map(withReadablePayload), (entity) => `${entity.projectId}:${entityKey(entity)}`)

    const start = { revision, cursor }
    cursor = asText(answer.nextCursor) || asText(answer.cursor) || cursor
    revision = finiteNumber(answer.nextRevision ?? answer.projects?.[0]?.revision) ?? revision
    if (answer.hasMore !== true) {
      return {
        projects: [...projects.values()],
        entities: [...entities.values()],
        imageDeletions: [...imageDeletions.values()],
        cursor,
        nextCursor: cursor,
        nextRevision: revision,
        hasMore: false,
        isRestored,
      }
    }
    if (cursor === start.cursor && revision <= start.revision) throw new Error(`云端作品增量分页游标未推进，${ADVICE}`)
  }
  throw new Error(`云端作品增量分页超过 ${MAX_PAGES} 页，${ADVICE}`)
}

import type { CloudImageDeletion, CloudProjectRecord, CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { asList, asText, finiteNumber } from '@shared/values'
import type { ChangesRequest, WorkspaceSyncClient } from './client'

const MAX_PAGES = 10_000
const ADVICE = '请稍后重试或联系支持处理。'

const keyedBy = <Entry extends object, Key extends keyof Entry>(
  known: Map<unknown, Entry>,
  list: unknown,
  key: Key,
) => {
  for (const entry of asList(list) as readonly Entry[]) known.set(entry[key], entry)
}

/** All pages of changes since a revision as one. */
export async function fetchAllCloudWorkspaceProjectChanges(
  client: Pick<WorkspaceSyncClient, 'fetchCloudWorkspaceProjectChanges'>,
  request: ChangesRequest,
): Promise<CloudWorkspaceProjectChanges> {
  const projects = new Map<unknown, CloudProjectRecord>()
  const imageDeletions = new Map<unknown, CloudImageDeletion>()
  const entities: CloudWorkspaceProjectChanges['entities'] = []
  let { sinceRevision: revision = 0, cursor = '' } = request
  for (let page = 0; page < MAX_PAGES; page++) {
    const answer = await client.fetchCloudWorkspaceProjectChanges({ ...request, sinceRevision: revision, cursor })
    keyedBy(projects, answer.projects, 'cloudProjectId')
    keyedBy(imageDeletions, answer.imageDeletions, 'assetId')
    // A page can hold thousands, too many to be passed as arguments.
    for (const entity of answer.entities ?? []) entities.push(entity)

    const start = { revision, cursor }
    cursor = asText(answer.nextCursor) || asText(answer.cursor) || cursor
    revision = finiteNumber(answer.nextRevision ?? answer.projects?.[0]?.revision) ?? revision
    if (answer.hasMore !== true) {
      const position = { cursor, nextCursor: cursor, nextRevision: revision, hasMore: false }
      return { ...position, projects: [...projects.values()], entities, imageDeletions: [...imageDeletions.values()] }
    }
    if (cursor === start.cursor && revision <= start.revision) throw new Error(`云端作品增量分页游标未推进，${ADVICE}`)
  }
  throw new Error(`云端作品增量分页超过 ${MAX_PAGES} 页，${ADVICE}`)
}

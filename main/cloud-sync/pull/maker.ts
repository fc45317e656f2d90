// Who has changed the team's work since it was last read. Asked when that was never, or when a chapter has changed that was
// published from here.
import { logWarning } from '@main/support/log-error'
import type { SqliteDatabase } from '@main/support/sqlite'
import type { WorkspaceCloudEntity } from '@shared/cloud-sync/entities'
import type { CloudProjectRecord, CloudWorkspaceProjectChanges } from '@shared/cloud-sync/wire'
import { asList, asRecord, trimmedList, trimmedText } from '@shared/values'
import type { CloudSyncContext } from '../context'
import { readSyncRow } from '../state/dirty'
import { readPublishersChapters } from '../state/own-texts'

interface Maker {
  /** The author himself, at another machine. */
  isAuthor: boolean
  name: string
}

/** Who made the newest revision of a chapter. Nobody where the cloud does not tell. */
export type MakerOfChapter = (chapterId: string) => Maker | undefined

/** An older cloud names the makers of its revisions, but not their chapters: then nobody is known when there were several. */
export async function readMakers(
  { client, cloud }: Pick<CloudSyncContext, 'client' | 'cloud'>,
  db: SqliteDatabase,
  project: Pick<CloudProjectRecord, 'cloudProjectId' | 'localProjectId' | 'ownerType'>,
  since: number,
  { entities }: CloudWorkspaceProjectChanges,
): Promise<MakerOfChapter | undefined> {
  const { cloudProjectId, localProjectId, ownerType } = project
  if (ownerType !== 'team') return undefined
  const own = readPublishersChapters(db, localProjectId)
  const isNews = (entity: WorkspaceCloudEntity) =>
    entity.entityType === 'chapter' &&
    own.has(entity.entityId) &&
    readSyncRow(db, localProjectId, entity)?.lastRemoteHash !== entity.payloadHash
  if (since > 0 && !entities.some(isNews)) return undefined
  try {
    const { histories } = await client.fetchCloudWorkspaceProjectHistories({ cloudProjectId, ownerType })
    const made = asList(histories)
      .map(asRecord)
      .filter(({ revision }) => Number(revision) > since)
      .toSorted((a, b) => Number(b.revision) - Number(a.revision))
    const untold = made.filter(({ chapterIds }) => !chapterIds)
    const { user } = (await cloud.getDuskmerePublicSession()) ?? {}
    return (chapterId) => {
      const newest = made.find(({ chapterIds }) => trimmedList(chapterIds).includes(chapterId))
      const names = (newest ? [newest] : untold).map(({ createdByName }) => trimmedText(createdByName))
      const [name, ...others] = new Set(names)
      if (!name || others.length > 0) return undefined
      return { name, isAuthor: [user?.displayName, user?.name].some((own) => trimmedText(own) === name) }
    }
  } catch (error) {
    logWarning('[workspace-sync] who has changed the work is unknown:', error)
    return undefined
  }
}

// What publishing a whole book to its team would do. The cloud's chapters that are no longer here go, the others become
// what they are here.
import { hashPayload } from '@main/support/payload-hash'
import { canonicalChapterPlainText, verifyCanonicalChapterManifest } from '@shared/cloud-sync/canonical-chapters'
import { payloadRecord, type WorkspaceCloudEntity, type WorkspaceEntityChange } from '@shared/cloud-sync/entities'
import { inListOrder } from '@shared/cloud-sync/list-order'
import type {
  CanonicalChapterPublicationChange,
  CanonicalChapterPublicationIssue,
  CanonicalChapterPublicationSummary,
} from '@shared/cloud-sync/publication'
import type { VolumeTitles } from '@shared/cloud-sync/wire'
import { extractShortDramaEpisodeNumber } from '@shared/text/episode-titles'
import { groupBy, isSameValue, nowIso, trimmedText } from '@shared/values'
import { toDeletedEntity, toEntity } from '../entities/model'

interface PublicationSources {
  projectId: string
  cloudProjectId: string
  projectKind: string
  /** In the order of the book. */
  localChapters: readonly WorkspaceCloudEntity[]
  /** All that the cloud has of the project. */
  remoteEntities: readonly WorkspaceCloudEntity[]
  /** The ids of the chapters in the cloud's order. */
  remoteOrder: readonly string[]
  /** Those that the team does not have yet. */
  volumeTitles?: VolumeTitles | undefined
  baseRevision: number
}

export interface CanonicalChapterPublicationPlan {
  summary: CanonicalChapterPublicationSummary
  /** To send, deletions last. */
  entities: WorkspaceCloudEntity[]
  volumeTitles: VolumeTitles | undefined
}

const titleOf = (chapter: WorkspaceCloudEntity) => trimmedText(payloadRecord(chapter)?.title)
const shownTitleOf = (chapter: WorkspaceCloudEntity) => titleOf(chapter) || '未命名分集'
const hasText = (chapter?: WorkspaceCloudEntity) =>
  canonicalChapterPlainText(chapter && payloadRecord(chapter)?.content) !== ''

function duplicateIds(chapters: readonly WorkspaceCloudEntity[]): CanonicalChapterPublicationIssue[] {
  const byId = groupBy(chapters, ({ entityId }) => entityId.trim())
  const repeated = [...byId].filter(([id, group]) => !id || group.length > 1)
  return repeated.map(([id]) => ({
    code: 'duplicate-id',
    ...(id && { chapterId: id }),
    message: `本机存在重复或无效的章节 ID：${id || '空章节 ID'}`,
  }))
}

/** Episodes are numbered by their titles. */
function checkEpisodeNumbers(chapters: readonly WorkspaceCloudEntity[]) {
  const total = chapters.length
  const numbered = chapters.flatMap((chapter) => {
    const episode = extractShortDramaEpisodeNumber(titleOf(chapter))
    return episode ? [{ chapter, episode }] : []
  })
  const byEpisode = groupBy(numbered, ({ episode }) => episode)
  const issues: CanonicalChapterPublicationIssue[] = [...byEpisode]
    .filter(([, group]) => group.length > 1)
    .map(([episode, group]) => {
      const titles = group.map(({ chapter }) => titleOf(chapter) || chapter.entityId).join('、')
      const message = `本机有 ${group.length} 个“第${episode}集”，请先处理重复集数：${titles}`
      return { code: 'duplicate-episode', message }
    })
  if (total < 2 || numbered.length < total) {
    const warning = `本机只有 ${numbered.length}/${total} 个标题能识别集数，发布后请人工确认目录顺序`
    return { issues, warnings: numbered.length > 0 ? [warning] : [] }
  }
  const missing = chapters.map((_, index) => index + 1).filter((episode) => !byEpisode.has(episode))
  if (missing.length > 0) {
    const message = `分集编号应连续为第1集至第${total}集；当前缺少：${missing.join('、')}`
    issues.push({ code: 'episode-gap', message })
  }
  return { issues, warnings: [] }
}

/** Two authors have each added the next chapter. Episodes are told apart by their numbers. */
function warnOfTwins(chapters: ReadonlyMap<string, WorkspaceCloudEntity>, isKnown: (id: string) => boolean): string[] {
  const placeOf = (chapter: WorkspaceCloudEntity) =>
    JSON.stringify([payloadRecord(chapter)?.volumeId, titleOf(chapter)])
  const taken = new Set([...chapters].flatMap(([id, chapter]) => (isKnown(id) ? placeOf(chapter) : [])))
  const twins = [...chapters].filter(([id, chapter]) => !isKnown(id) && taken.has(placeOf(chapter)))
  return twins.map(([, chapter]) => `团队版已有“${shownTitleOf(chapter)}”，发布后会有同名的两章`)
}

/**
 * Which item a chapter tells is outline, and that stays on each machine: the team keeps what it was told first, but hears
 * of an episode's item once that is planned. What a summary or a de-AI text was made from goes along with an edit. None of
 * these is one itself.
 */
function asTold(known: WorkspaceCloudEntity, chapter: WorkspaceCloudEntity): WorkspaceCloudEntity {
  const { outlineItemId, summarySource, humanizedFrom } = payloadRecord(known) ?? {}
  const own = payloadRecord(chapter)
  const unmarked = toEntity({ ...chapter, payload: { ...own, outlineItemId, summarySource, humanizedFrom } })
  if (unmarked.payloadHash === known.payloadHash) return unmarked
  return toEntity({ ...chapter, payload: { ...own, outlineItemId: outlineItemId || own?.outlineItemId } })
}

/** Bad data blocks the plan; it never throws. */
export function buildCanonicalChapterPublicationPlan(sources: PublicationSources): CanonicalChapterPublicationPlan {
  const { projectId, cloudProjectId, projectKind, localChapters, remoteEntities, remoteOrder, volumeTitles } = sources
  const planned = new Map<string, WorkspaceCloudEntity>()
  for (const chapter of localChapters) {
    const id = chapter.entityId.trim()
    if (id && !planned.has(id)) planned.set(id, chapter)
  }
  const remoteChapters = remoteEntities.filter(({ entityType }) => entityType === 'chapter')
  const latest = new Map(remoteChapters.map((entity) => [entity.entityId, entity]))
  const remote = new Map([...latest].filter(([, { deleted }]) => !deleted))

  const now = nowIso()
  const entities: WorkspaceCloudEntity[] = []
  const changes: CanonicalChapterPublicationChange[] = []
  for (const [chapterId, own] of planned) {
    const known = remote.get(chapterId)
    const chapter = known ? asTold(known, own) : own
    if (known?.payloadHash === chapter.payloadHash) continue
    entities.push({ ...chapter, updatedAt: now })
    changes.push({ chapterId, title: shownTitleOf(chapter), action: known ? 'update' : 'create' })
  }
  for (const [entityId, chapter] of remote) {
    if (planned.has(entityId)) continue
    entities.push(toDeletedEntity({ projectId, entityType: 'chapter', entityId, updatedAt: now }))
    changes.push({ chapterId: entityId, title: shownTitleOf(chapter), action: 'delete' })
  }

  // What is only planned takes no text from the team.
  const empty = [...planned].filter(([chapterId, chapter]) => !hasText(chapter) && hasText(remote.get(chapterId)))
  const episodes =
    projectKind === 'short-drama'
      ? checkEpisodeNumbers(localChapters)
      : { issues: [], warnings: warnOfTwins(planned, (id) => remote.has(id)) }
  const blockingIssues: CanonicalChapterPublicationIssue[] = [
    ...empty.map(([chapterId, chapter]) => {
      const title = shownTitleOf(chapter)
      return { code: 'empty-content', chapterId, title, message: `“${title}”正文为空，不能覆盖团队正式稿` } as const
    }),
    ...(localChapters.length === 0
      ? [{ code: 'empty-project', message: '本机没有任何章节，已阻止清空团队正式正文' } as const]
      : []),
    ...duplicateIds(localChapters),
    ...episodes.issues,
  ]

  const localChapterOrder = [...planned.keys()]
  const planHash = hashPayload({
    projectId,
    cloudProjectId,
    localChapterOrder,
    remoteChapters: [...remote]
      .map(([entityId, { payloadHash }]) => ({ entityId, payloadHash }))
      .sort((a, b) => a.entityId.localeCompare(b.entityId)),
    entities: entities.map(({ entityId, payloadHash, deleted }) => ({ entityId, payloadHash, deleted })),
    volumeTitles,
  })
  const { localWordCount, remoteWordCount } = verifyCanonicalChapterManifest(localChapters, remoteEntities)
  const countOf = (wanted: string) => changes.filter(({ action }) => action === wanted).length
  return {
    entities,
    volumeTitles,
    summary: {
      projectId,
      cloudProjectId,
      baseRevision: Math.max(0, Math.trunc(sources.baseRevision)),
      planHash,
      localChapterCount: localChapters.length,
      localWordCount,
      remoteChapterCount: remote.size,
      remoteWordCount,
      createCount: countOf('create'),
      updateCount: countOf('update'),
      deleteCount: countOf('delete'),
      unchangedCount: planned.size - countOf('create') - countOf('update'),
      orderChanged: !isSameValue(inListOrder(localChapterOrder, remoteOrder), localChapterOrder),
      volumesRenamed: volumeTitles !== undefined,
      canPublish: blockingIssues.length === 0,
      blockingIssues,
      warnings: episodes.warnings,
      changes,
    },
  }
}

/** The same chunk of the same plan has the same id, so the cloud applies one that is sent again only once. */
export function canonicalChapterPublicationOperationId(chunk: {
  planHash: string
  baseRevision: number
  chunkIndex: number
  changes: readonly WorkspaceEntityChange[]
}): string {
  const changes = chunk.changes.map(({ op, entityId, payloadHash }) => ({ op, entityId, payloadHash }))
  return `canonical-chapters:${hashPayload({ ...chunk, changes })}`
}

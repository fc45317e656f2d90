// The formal text of a team's project, as machine and cloud compare it.
import { asText } from '@shared/values'
import { payloadRecord, type WorkspaceCloudEntity } from './entities'
import type { CanonicalChapterManifest } from './outcomes'

const BREAKS = /<br\b[^>]*>|<\/(?:p|div|h[1-6]|blockquote)\s*>/gi
const ENTITIES: [RegExp, string][] = [
  [/&nbsp;/gi, ' '],
  [/&amp;/gi, '&'],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&quot;/gi, '"'],
  [/&#39;/gi, "'"],
]

function withoutTags(html: string): string {
  const text = html
    .replace(BREAKS, '\n')
    .replace(/<li\b[^>]*>/gi, '- ')
    .replace(/<\/li\s*>/gi, '\n')
    .replace(/<[^>]+>/g, '')
  return ENTITIES.reduce((result, [entity, character]) => result.replace(entity, character), text)
}

/** Only to tell an empty body. */
export function canonicalChapterPlainText(content: unknown): string {
  return asText(content)
    .replace(/<(style|script)\b[^>]*>[\s\S]*?<\/\1\s*>/gi, ' ')
    .replace(/<[^>]+>/g, ' ')
    .replace(/&nbsp;|&#160;/gi, ' ')
    .replace(/&lt;/gi, '<')
    .replace(/&gt;/gi, '>')
    .replace(/&amp;/gi, '&')
    .replace(/\s/g, '')
}

/** Blanks and line breaks count. The cloud counts the same way, unlike the word count of the editor. */
export function canonicalChapterCharacterCount(content: unknown): number {
  const body = asText(content).trim()
  const text = /<\/?[a-z][^>]*>/i.test(body) ? withoutTags(body) : body
  return text
    .replace(/\r/g, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim().length
}

const wordsOf = (chapters: Iterable<WorkspaceCloudEntity>) =>
  [...chapters].reduce((sum, chapter) => sum + canonicalChapterCharacterCount(payloadRecord(chapter)?.content), 0)

/** Whether the cloud has every chapter as it is here, and no other. */
export function verifyCanonicalChapterManifest(
  localEntities: readonly WorkspaceCloudEntity[],
  remoteEntities: readonly WorkspaceCloudEntity[],
): CanonicalChapterManifest {
  const chaptersOf = (entities: readonly WorkspaceCloudEntity[]) =>
    new Map(
      entities
        .filter(({ entityType, deleted }) => entityType === 'chapter' && !deleted)
        .map((entity) => [entity.entityId, entity]),
    )
  const local = chaptersOf(localEntities)
  const remote = chaptersOf(remoteEntities)
  const common = [...local.values()].filter(({ entityId }) => remote.has(entityId))
  const missingCount = local.size - common.length
  const changedCount = common.filter(
    ({ entityId, payloadHash }) => remote.get(entityId)?.payloadHash !== payloadHash,
  ).length
  const extraCount = remote.size - common.length
  return {
    verified: missingCount + changedCount + extraCount === 0,
    localChapterCount: local.size,
    localWordCount: wordsOf(local.values()),
    remoteChapterCount: remote.size,
    remoteWordCount: wordsOf(remote.values()),
    missingCount,
    changedCount,
    extraCount,
  }
}

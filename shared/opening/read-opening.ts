import { readRecords, readTags, readTexts } from '@shared/ai/reply-values'
import { normalizeWorkflowDocumentTexts } from '@shared/ai/workflow-document-texts'
import { tagsWithForm } from '@shared/characters/asked-form'
import { DEFAULT_PLOT_SUMMARY, DEFAULT_VOLUME_TITLE } from '@shared/stand-ins/outline'
import { NEW_ORGANIZATION_TYPE, UNSET_ROLE } from '@shared/stand-ins/texts'
import { asRecord, numberInRange, recordList, scalarText, type UnknownRecord, uniqueTrimmedList } from '@shared/values'
import type { StoryOpeningResult } from './types'

const DEFAULT_INTENSITY = 60
/** With nothing else said, it tells nothing. */
const UNNAMED_TIE = '关系'

const text = (value: unknown, fallback: string) => scalarText(value) || fallback

function readCast({ characters, organizations, characterRelationships }: UnknownRecord) {
  return {
    characters: readRecords(characters, 'name', 'description').map(({ name, role, description, tags, form }) => ({
      name: text(name, '角色'),
      role: text(role, UNSET_ROLE),
      description: text(description, '待补充角色设定。'),
      tags: tagsWithForm(readTags(tags), form),
    })),
    organizations: readRecords(organizations, 'name', 'description').map(({ name, type, description, motto }) => ({
      name: text(name, '组织势力'),
      type: text(type, NEW_ORGANIZATION_TYPE),
      description: text(description, '待补充组织设定。'),
      motto: scalarText(motto),
    })),
    characterRelationships: recordList(characterRelationships)
      .map(({ fromName, toName, type, description, intensity }) => ({
        fromName: scalarText(fromName),
        toName: scalarText(toName),
        type: text(type, UNNAMED_TIE),
        description: scalarText(description),
        intensity: Math.round(numberInRange(intensity, 0, 100) ?? DEFAULT_INTENSITY),
      }))
      .filter(({ fromName, toName, type, description }) => fromName && toName && (description || type !== UNNAMED_TIE)),
  }
}

/** Some replies tell each volume's outline within the volume. */
function withFlatOutline(opening: UnknownRecord): UnknownRecord {
  if (readRecords(opening.outlineItems, 'title', 'summary').length > 0) return opening
  const outlineItems = recordList(opening.outlineVolumes).flatMap(({ title, outlineItems, chapters }) =>
    recordList(outlineItems ?? chapters).map((item) => ({ volumeTitle: title, ...item })),
  )
  return outlineItems.length > 0 ? { ...opening, outlineItems } : opening
}

/** The drafts follow the outline one by one, so a reply that leaves them out has still told them. */
function chaptersOf({ chapters, outlineItems }: UnknownRecord): UnknownRecord[] {
  const given = readRecords(chapters, 'title', 'summary')
  if (given.length > 0) return given
  return readRecords(outlineItems, 'title', 'summary')
    .filter(({ title }) => scalarText(title))
    .map((item) => ({ ...item, outlineTitle: item.title }))
}

/** Likewise the volumes, which the outline names. */
function volumesOf({ outlineVolumes, outlineItems }: UnknownRecord): UnknownRecord[] {
  const given = readRecords(outlineVolumes, 'title', 'summary')
  if (given.length > 0) return given
  return uniqueTrimmedList(recordList(outlineItems).map(({ volumeTitle }) => scalarText(volumeTitle))).map((title) => ({
    title,
  }))
}

function readOutline(opening: UnknownRecord) {
  const { outlineItems, plotThreads } = opening
  return {
    outlineVolumes: volumesOf(opening).map(({ title, wordTarget, summary }) => ({
      title: text(title, DEFAULT_VOLUME_TITLE),
      wordTarget: text(wordTarget, '预估 5万字'),
      summary: text(summary, '待补充分卷摘要。'),
    })),
    outlineItems: readRecords(outlineItems, 'title', 'summary').map(
      ({ volumeTitle, title, wordTarget, conflict, summary }) => ({
        volumeTitle: scalarText(volumeTitle),
        title: text(title, '剧情节点'),
        wordTarget: text(wordTarget, '预估 3000字'),
        conflict: text(conflict, '待补充核心冲突。'),
        summary: text(summary, DEFAULT_PLOT_SUMMARY),
      }),
    ),
    chapters: chaptersOf(opening).map(({ outlineTitle, title, summary, wordTarget }) => ({
      outlineTitle: scalarText(outlineTitle),
      title: text(title, '章节草稿'),
      summary: text(summary, '待补充章节摘要。'),
      wordTarget: text(wordTarget, '预估 3000字'),
    })),
    plotThreads: readRecords(plotThreads, 'title', 'description')
      .map(({ title, description, openedInChapterTitle, tags }) => ({
        title: text(title, '伏笔线索'),
        description: scalarText(description),
        openedInChapterTitle: scalarText(openedInChapterTitle),
        tags: readTags(tags),
      }))
      .filter(({ description }) => description),
  }
}

/** Gives a model's opening its shape, with a novel's placeholders in blank fields. A second pass changes nothing. */
export function readStoryOpeningResult(value: unknown): StoryOpeningResult {
  const opening = withFlatOutline(asRecord(value))
  return {
    workflowDocuments: normalizeWorkflowDocumentTexts(opening.workflowDocuments),
    worldviewEntries: readRecords(opening.worldviewEntries, 'title', 'content').map(({ type, title, content }) => ({
      type: text(type, '法则'),
      title: text(title, '世界观设定'),
      content: text(content, '待补充设定内容。'),
    })),
    ...readCast(opening),
    ...readOutline(opening),
    notes: readTexts(opening.notes),
  }
}

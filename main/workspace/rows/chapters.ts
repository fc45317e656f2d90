import type {
  ChapterParallelDocument,
  ChapterRecord,
  ChapterVersionRecord,
  StoryboardDocumentContext,
} from '@shared/chapters/types'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { asRecord, parseJson } from '@shared/values'
import {
  type Codec,
  cellText,
  defineCodec,
  defineOpenCodec,
  filledText,
  furtherMembers,
  integer,
  text,
  withFurtherMembers,
} from './codec'

const NO_OVERRIDES = normalizeChapterAssetAssociationOverrides()
const NO_OVERRIDES_JSON = JSON.stringify(NO_OVERRIDES)

/** A summary's source is one of the further members: most chapters have none. */
const CHAPTER_FIELDS: Record<Exclude<keyof ChapterRecord, 'summarySource'>, true> = {
  id: true,
  volumeId: true,
  outlineItemId: true,
  title: true,
  summary: true,
  status: true,
  wordTarget: true,
  content: true,
  humanizedContent: true,
  humanizedFrom: true,
  assetAssociationOverrides: true,
}

/** Written out by hand: a library has ten thousand of these, and nearly all are without overrides. */
export const chapterCodec: Codec<ChapterRecord> = {
  toRow: (chapter) => ({
    id: cellText(chapter.id),
    volume_id: cellText(chapter.volumeId),
    outline_item_id: cellText(chapter.outlineItemId),
    title: cellText(chapter.title),
    summary: cellText(chapter.summary),
    status: cellText(chapter.status, 'draft'),
    word_target: cellText(chapter.wordTarget),
    content: cellText(chapter.content),
    humanized_content: cellText(chapter.humanizedContent),
    ...(chapter.humanizedFrom && { humanized_from: cellText(chapter.humanizedFrom) }),
    asset_association_overrides_json:
      chapter.assetAssociationOverrides === NO_OVERRIDES
        ? NO_OVERRIDES_JSON
        : JSON.stringify(normalizeChapterAssetAssociationOverrides(chapter.assetAssociationOverrides)),
    extra_json: furtherMembers(chapter, CHAPTER_FIELDS),
  }),
  fromRow: (row) =>
    withFurtherMembers(
      {
        id: cellText(row.id),
        volumeId: cellText(row.volume_id),
        outlineItemId: cellText(row.outline_item_id),
        title: cellText(row.title),
        summary: cellText(row.summary),
        status: cellText(row.status, 'draft'),
        wordTarget: cellText(row.word_target),
        content: cellText(row.content),
        humanizedContent: cellText(row.humanized_content),
        ...(row.humanized_from && { humanizedFrom: cellText(row.humanized_from) }),
        assetAssociationOverrides:
          row.asset_association_overrides_json === NO_OVERRIDES_JSON
            ? NO_OVERRIDES
            : normalizeChapterAssetAssociationOverrides(parseJson(row.asset_association_overrides_json)),
      },
      row,
    ),
}

export const chapterVersionCodec = defineOpenCodec<ChapterVersionRecord>({
  id: text,
  chapterId: text,
  title: text,
  summary: text,
  status: text,
  wordTarget: text,
  content: text,
  createdAt: text,
})

const documentColumns = defineCodec<Omit<ChapterParallelDocument, keyof StoryboardDocumentContext>>({
  id: text,
  chapterId: text,
  kind: text,
  title: text,
  content: text,
  skillId: text,
  skillName: text,
  storyboardDuration: filledText,
  skillVersion: filledText,
  skillScope: text,
  modelKey: text,
  modelProtocol: filledText,
  sourceChapterContentHash: text,
  sourceChapterCharacterCount: integer,
  aiRunId: filledText,
  createdAt: text,
  generatedAt: text,
  updatedAt: text,
})

export const parallelDocumentCodec: Codec<ChapterParallelDocument> = {
  toRow: (document) => ({
    ...documentColumns.toRow(document),
    storyboard_context_json: JSON.stringify({
      storyboardOptions: document.storyboardOptions,
      storyboardSegmentPlans: document.storyboardSegmentPlans,
      storyboardContinuitySource: document.storyboardContinuitySource,
      storyboardSoftCheck: document.storyboardSoftCheck,
      storyboardUserPrompt: document.storyboardUserPrompt,
      visualStyle: document.visualStyle,
      isEdited: document.isEdited,
      madeStyle: document.madeStyle,
      sourceMark: document.sourceMark,
      sourceText: document.sourceText,
    } satisfies Record<keyof StoryboardDocumentContext, unknown>),
  }),
  fromRow: (row) => ({ ...asRecord(parseJson(row.storyboard_context_json)), ...documentColumns.fromRow(row) }),
}

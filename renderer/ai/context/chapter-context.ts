// The context records of the tasks that write in a chapter. Only the fields named here leave the page.
import { notesWithin } from '@shared/ai/context-budget'
import type { WorkTexts } from '@shared/ai/nearness'
import { projectBasics } from '@shared/ai/project-basics'
import type {
  ChapterAssistantContext,
  ChapterContext,
  ChapterSummary,
  DraftContext,
  RelatedChapter,
} from '@shared/ai/tasks/writing'
import type { ChapterRecord } from '@shared/chapters/types'
import { withPresentNames } from '@shared/fusion/present-names'
import { compactTone } from '@shared/fusion/script-context'
import { forbiddenTexts } from '@shared/fusion/source-material'
import type { KnowledgeDocument } from '@shared/knowledge/types'
import type { OutlineItem, OutlineVolume, ToldDocument } from '@shared/outline/types'
import type { ProjectRecord } from '@shared/projects/types'
import type { SkillContextEntry } from '@shared/skills/types'
import { isStandIn } from '@shared/stand-ins/texts'
import { pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { pickRelevantInspirationEntries } from './inspiration'
import type { ReferenceContext } from './references'
import { roomOnLine } from './rooms'
import { type StoryMaterial, storyMaterialAround } from './story-material'

const INSPIRATION_LIMIT = 6
/** In characters. */
const WORKING_FILES_ROOM = 18_000

interface ChapterContextInput
  extends StoryMaterial,
    Pick<ProjectWorkspace, 'inspirationEntries' | 'outlineItems' | 'fusionWorkspace'>,
    Partial<ReferenceContext>,
    Pick<DraftContext, 'workForm' | 'novelOpenerSummary' | 'previousChapterHandoff' | 'textBehind' | 'authorWishes'> {
  project?: ProjectRecord
  /** With its summary already resolved against the outline. */
  chapter?: ChapterRecord | null
  chapterVolume?: OutlineVolume | null
  currentOutlineItem?: OutlineItem | null
  workflowDocuments?: readonly ToldDocument[]
  knowledgeDocuments?: readonly KnowledgeDocument[]
  projectSkills?: SkillContextEntry[]
  /** Plain text. */
  chapterContent: string
  relatedChapters: RelatedChapter[]
  earlierChapterSummaries: ChapterSummary[]
  /** The last chapter of which neither a plot nor all of the text is told. */
  lastUntoldId?: string
  userPrompt: string
  selectedText?: string
}

interface ChapterFirstDraftInput
  extends ChapterContextInput,
    Pick<DraftContext, 'outlineChapterSplit' | 'chapterMemo' | 'recentEndingsTrail'> {
  targetWordCount: number
}

/** What the chapter is about, the nearest first. */
function workTextsOf(input: ChapterContextInput, chapterContent: string): WorkTexts {
  const { chapter, currentOutlineItem: item, previousChapterHandoff: previous } = input
  const asked = [
    input.authorWishes ?? input.userPrompt,
    input.selectedText,
    chapter?.title,
    chapter?.summary,
    item?.conflict,
  ]
  const around = input.relatedChapters.toReversed().map(({ summary, preview }) => `${summary}\n${preview}`)
  return [asked.join('\n'), chapterContent, previous?.endingText, ...around]
}

/** What the plan or the author speaks of may have been told a long time ago. */
export const passagesAskedBy = (lastUntoldId: string | undefined, [plan]: WorkTexts) =>
  lastUntoldId && plan?.trim() ? { plan, until: lastUntoldId } : undefined

function buildOutlineContext({ currentOutlineItem: current, outlineItems }: ChapterContextInput) {
  return {
    currentOutlineItem: current
      ? { title: current.title, wordTarget: current.wordTarget, conflict: current.conflict, summary: current.summary }
      : null,
    outlineItems: outlineItems.map(({ id, title, conflict, summary }) => ({
      title,
      conflict,
      isCurrent: id === current?.id,
      summary,
    })),
  }
}

function buildDocumentContext({ workflowDocuments = [], knowledgeDocuments = [] }: ChapterContextInput) {
  return {
    workflowDocuments: notesWithin(workflowDocuments, roomOnLine(WORKING_FILES_ROOM)),
    knowledgeDocuments: pickFields(
      knowledgeDocuments,
      'id',
      'title',
      'sourceType',
      'sourceLabel',
      'content',
      'summary',
      'keywords',
      'metadata',
    ),
  }
}

/** What an adaptation has settled for all its episodes. */
function buildAdaptationContext({ fusionWorkspace, characters }: ChapterContextInput) {
  const board = fusionWorkspace && withPresentNames(fusionWorkspace, characters)
  return {
    adaptationToneProfile: compactTone(board?.adaptationToneProfile),
    forbiddenCharacters: board ? forbiddenTexts(board.adaptationCharacterMergeLedger ?? [], board) : [],
  }
}

function buildChapterContext(input: ChapterContextInput, chapterContent: string) {
  const { project, chapter, chapterVolume, currentOutlineItem } = input
  const followsOutline = project?.projectKind === 'short-drama' && !isStandIn(currentOutlineItem?.summary)
  const chapterSummary = followsOutline ? currentOutlineItem?.summary : chapter?.summary
  const view = { title: chapter?.title, summary: chapterSummary, content: chapterContent }
  const work = workTextsOf(input, chapterContent)
  const cards = pickRelevantInspirationEntries(input.inspirationEntries, view, INSPIRATION_LIMIT, input.characters)
  return {
    ...projectBasics(project),
    projectKind: project?.projectKind ?? 'novel',
    workForm: input.workForm,
    chapterTitle: chapter?.title,
    chapterSummary,
    chapterStatus: chapter?.status,
    chapterWordTarget: chapter?.wordTarget,
    chapterContent,
    chapterVolumeTitle: chapterVolume?.title,
    chapterVolumeSummary: chapterVolume?.summary,
    relatedChapters: input.relatedChapters,
    earlierChapterSummaries: input.earlierChapterSummaries,
    novelOpenerSummary: input.novelOpenerSummary ?? null,
    textBehind: input.textBehind ?? null,
    passagesAbout: passagesAskedBy(input.lastUntoldId, work),
    ...storyMaterialAround(input, work, chapter?.id),
    ...buildAdaptationContext(input),
    inspirationEntries: pickFields(cards, 'type', 'title', 'content', 'tags'),
    ...buildOutlineContext(input),
    ...buildDocumentContext(input),
    projectSkills: input.projectSkills ?? [],
    userPrompt: input.userPrompt,
    placeInPlan: input.placeInPlan,
    referenceStyleContext: input.referenceStyleContext ?? '',
    referenceBeatPoolContext: input.referenceBeatPoolContext ?? '',
    selectedReferenceWorks: input.selectedReferenceWorks ?? [],
  } satisfies ChapterContext
}

/** `turn` is what the author says, and where. */
export function buildChapterAssistantContext(
  input: ChapterContextInput,
  turn: Omit<ChapterAssistantContext, keyof ChapterContext>,
) {
  return {
    ...buildChapterContext(input, input.chapterContent),
    chapterVolume: input.chapterVolume?.title,
    ...{ activeDocumentType: 'main', activeDocumentId: '', activeDocumentContent: '' },
    activeDocumentTitle: input.chapter?.title ?? '',
    ...turn,
  } satisfies ChapterAssistantContext
}

export function buildChapterFirstDraftContext(input: ChapterFirstDraftInput) {
  const chapterContent = input.chapterContent.trim()
  return {
    ...buildChapterContext(input, chapterContent),
    chapterHasExistingContent: chapterContent !== '',
    targetWordCount: input.targetWordCount,
    outlineChapterSplit: input.outlineChapterSplit ?? null,
    chapterMemo: input.chapterMemo ?? null,
    previousChapterHandoff: input.previousChapterHandoff ?? null,
    recentEndingsTrail: input.recentEndingsTrail ?? [],
  } satisfies DraftContext
}

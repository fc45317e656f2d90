// What the author has made of the project counts for all that is written next, not what the board once handed over.
import type { AppStore } from '@renderer/store'
import { type Book, bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { ownNameOf } from '@shared/chapters/reimport'
import { isOfText, renamer, sourceMarkOf } from '@shared/chapters/source-mark'
import type { ChapterRecord } from '@shared/chapters/types'
import { asidesOf } from '@shared/episodes/asides'
import { renamedIn, surelyRenamed } from '@shared/episodes/name-index'
import { toldPlot } from '@shared/episodes/told-plot'
import { outlineOf } from '@shared/fusion/from-project'
import { withPresentNames } from '@shared/fusion/present-names'
import { freshSlot } from '@shared/fusion/state'
import type { FusionEpisodeSlot, FusionScriptDraft, FusionWorkspaceState } from '@shared/fusion/types'
import { formerTies, isEqualTie } from '@shared/opening/author-changes'
import { numberOf } from '@shared/outline/next-number'
import { writtenText } from '@shared/stand-ins/texts'
import { endingBeside } from '@shared/text/author-note'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { withNumber } from '@shared/text/unit-titles'
import { nowIso, pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'
import { isDeletedThere, placesInBook } from './project/outlines'

/** The episode with its outline as it stands in the project. A newer one on the board waits to be applied, and stays. */
export function withFormalOutline(slot: FusionEpisodeSlot, book: Book): FusionEpisodeSlot {
  const { draft, appliedAt, outlineItemId } = slot
  if (!appliedAt || !outlineItemId || draft?.status !== 'confirmed') return slot
  const item = bookOf(book).itemOf(slot)
  // Deleted there, it can be applied again.
  if (!item) return { ...slot, draft: { ...draft, status: 'candidate' } }
  if (!item.summary.trim()) return slot
  const { title, wordTarget, conflict, summary } = item
  const isRetold = summary !== draft.summary
  if (!isRetold && title === draft.title && wordTarget === draft.wordTarget && conflict === draft.conflict) return slot
  // The hook is that of the old story, and the project has no field in which its author could have changed it.
  const retold = isRetold && ({ endingHook: '', isEdited: true } as const)
  return { ...slot, draft: { ...draft, title, wordTarget, conflict, summary, ...retold } }
}

/** As the project numbers these episodes, or will once it has them. */
export const numbersThere = (store: AppStore, board: FusionWorkspaceState, episodes: readonly FusionEpisodeSlot[]) =>
  placesInBook(store, store.selectedProjectId, board, board.projectKind === 'novel')
    .flatMap(({ slot, chapter }) => (slot && episodes.includes(slot) ? (numberOf(chapter) ?? slot.episodeNumber) : []))
    .sort((a, b) => a - b)

/** In a drama, the outline of a deleted chapter gets an empty one in its place. */
export function chapterOf(store: AppStore, { outlineItemId, chapterId }: FusionEpisodeSlot, projectId: string) {
  const book = store.getProjectWorkspace(projectId)
  const bound = bookOf(book).chapterOf(outlineItemId)
  const isSame = bound && (bound.id === chapterId || store.getChapterWordCount(bound.id, projectId) > 0)
  return isSame ? bound : chaptersOfBook(book.chapters.filter(({ id }) => id === chapterId))[0]
}

/** Stands for a script that its author wrote in the chapter itself. */
const WRITTEN_THERE: FusionScriptDraft = {
  ...{ episodeNumber: 0, title: '', screenplay: '', durationSeconds: 0, sceneCount: 0, continuityLedger: '' },
  ...{ sourceEvidenceRefs: [], dialogueAnchors: [], validationWarnings: [] },
  ...{ inputFingerprint: '', generatedAt: '', instruction: '', error: '' },
  status: 'confirmed',
}

/**
 * A script whose chapter was deleted is nobody's text any more, and a chapter with text needs none of the board's. One that
 * waits to be written there calls everybody as he is called by now.
 */
export function asInProject(
  store: AppStore,
  slot: FusionEpisodeSlot,
  projectId = store.selectedProjectId,
): FusionEpisodeSlot {
  const present = withFormalOutline(slot, store.getProjectWorkspace(projectId))
  const { scriptDraft } = present
  const chapter = chapterOf(store, present, projectId)
  if (scriptDraft?.status === 'confirmed') {
    return chapter ? present : { ...present, scriptDraft: { ...scriptDraft, status: 'stale' } }
  }
  if (scriptDraft?.status === 'candidate') {
    const screenplay = renamer(surelyRenamed(store.getProjectWorkspace(projectId).characters))(scriptDraft.screenplay)
    return { ...present, scriptDraft: { ...scriptDraft, screenplay } }
  }
  const isWrittenThere = chapter && store.getChapterWordCount(chapter.id, projectId) > 0
  if (!isWrittenThere) return present
  return { ...present, scriptDraft: { ...WRITTEN_THERE, ...scriptDraft, continuityLedger: '', status: 'confirmed' } }
}

/** The same with the script as it reads in the chapter by now. */
export async function withFormalText(
  store: AppStore,
  slot: FusionEpisodeSlot,
  projectId = store.selectedProjectId,
): Promise<FusionEpisodeSlot> {
  const present = asInProject(store, slot, projectId)
  const { scriptDraft } = present
  const chapter = scriptDraft?.status === 'confirmed' && chapterOf(store, present, projectId)
  const body = chapter ? await store.peekChapterBody(chapter, projectId) : undefined
  if (!scriptDraft || body === undefined || body === serializePlainTextToHtml(scriptDraft.screenplay)) return present
  return { ...present, scriptDraft: { ...scriptDraft, screenplay: getPlainTextFromEditorContent(body) } }
}

/** An item without a plot may have a name already, or a conflict: the outline that is asked for keeps to them. */
function withNamedItem(slot: FusionEpisodeSlot, book: Book): FusionEpisodeSlot {
  const item = slot.draft ? undefined : bookOf(book).itemOf(slot)
  if (!item || !(ownNameOf(item) || writtenText(item.conflict))) return slot
  return { ...slot, draft: outlineOf(item), dirty: true }
}

/** The author's own episode as one of the board: 2.5 stands between the second and the third. */
function ownSlot(book: ProjectWorkspace, chapter: ChapterRecord, before = 0): FusionEpisodeSlot {
  const title = `作者另写的“${chapter.title}”`
  const draft = outlineOf({ ...chapter, title, conflict: '', summary: bookOf(book).plotOf(chapter) })
  const ties = { chapterId: chapter.id, appliedAt: nowIso() }
  return { ...freshSlot(Math.floor(before) + 0.5), ...ties, draft: { ...draft, isEdited: true } }
}

/** A tie that the author has changed or deleted since is told from the project alone. */
function withoutFormerTies(board: FusionWorkspaceState, workspace: ProjectWorkspace): FusionWorkspaceState {
  const cards = new Map(board.adaptationCharacterLedger.map(({ id, characterId = '' }) => [id, characterId]))
  const cardOf = (id: string) => cards.get(id) ?? ''
  const former = formerTies(workspace)
  const adaptationRelationshipLedger = board.adaptationRelationshipLedger.filter((tie) => {
    const { fromCharacterId: from, toCharacterId: to, type } = tie
    const ofCards = { fromCharacterId: cardOf(from), toCharacterId: cardOf(to), type }
    return !former.some((one) => isEqualTie(one, ofCards))
  })
  return { ...board, adaptationRelationshipLedger }
}

/** A candidate without a time is older than the text in the project. It may be written in, but nothing goes on from it. */
export const withoutFormer = (slot: FusionEpisodeSlot): FusionEpisodeSlot =>
  slot.scriptDraft?.status === 'candidate' && !slot.scriptDraft.generatedAt ? { ...slot, scriptDraft: null } : slot

/** For a request on the episodes `asked`: the board itself keeps what its candidates were made from. */
export async function withFormalTexts(
  store: AppStore,
  board: FusionWorkspaceState,
  asked: readonly number[],
  projectId: string,
  isRewrite = false,
): Promise<FusionWorkspaceState> {
  const episodes: FusionEpisodeSlot[] = []
  const workspace = store.getProjectWorkspace(projectId)
  const { characters } = workspace
  const renamed = renamedIn(workspace)
  let { continuityLedger } = board
  const { isNotice, isSideStory } = asidesOf(workspace)
  for (const { chapter, slot: held } of placesInBook(store, projectId, board)) {
    const slot = held ?? ownSlot(workspace, chapter, episodes.at(-1)?.episodeNumber)
    const isAsked = asked.includes(slot.episodeNumber)
    if (!isAsked && isDeletedThere(workspace, slot) && !workspace.chapters.includes(chapter)) {
      if (slot.scriptDraft?.continuityLedger === continuityLedger) continuityLedger = ''
      continue
    }
    const read = isAsked && isRewrite ? slot : withoutFormer(slot)
    let present = withNamedItem(await withFormalText(store, read, projectId), workspace)
    const { scriptDraft } = present
    const mark = sourceMarkOf(slot.scriptDraft?.screenplay ?? '')
    if (scriptDraft?.status === 'confirmed' && !isOfText(mark, scriptDraft.screenplay, renamed)) {
      // So things stood behind the former text.
      if (slot.scriptDraft?.continuityLedger === continuityLedger) continuityLedger = ''
      present = { ...present, scriptDraft: { ...scriptDraft, continuityLedger: '' } }
      // The episodes around it go on from what its author has written, not from the outline. A long one is cut at its end.
      const summary = endingBeside(scriptDraft.screenplay) + toldPlot(workspace, chapter, scriptDraft.screenplay)
      if (present.draft && !isAsked) present.draft = { ...present.draft, conflict: '', summary, endingHook: '' }
    }
    const { draft } = present
    const number = numberOf(chapter)
    if (held && draft && number) present = { ...present, draft: { ...draft, title: withNumber(draft.title, number) } }
    const text = present.scriptDraft?.screenplay ?? ''
    const isAside = isNotice(chapter, text) || isSideStory(chapter.title)
    if (held || ((text || present.draft?.summary) && !isAside)) episodes.push(present)
  }
  const project = store.projects.find(({ id }) => id === projectId)
  const market = project?.targetPlatform ? pickFields([project], 'targetPlatform', 'dramaMode')[0] : undefined
  return withPresentNames(withoutFormerTies({ ...board, ...market, continuityLedger, episodes }, workspace), characters)
}

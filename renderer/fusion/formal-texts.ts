// What the author has made of the project counts for all that is written next, not what the board once handed over.
import type { AppStore } from '@renderer/store'
import { type Book, bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { ownNameOf } from '@shared/chapters/reimport'
import { isOfText, sourceMarkOf } from '@shared/chapters/source-mark'
import { renamedIn } from '@shared/episodes/name-index'
import { toldPlot } from '@shared/episodes/told-plot'
import { outlineOf } from '@shared/fusion/from-project'
import { withPresentNames } from '@shared/fusion/present-names'
import type { FusionEpisodeSlot, FusionScriptDraft, FusionWorkspaceState } from '@shared/fusion/types'
import { formerTies, isEqualTie } from '@shared/opening/author-changes'
import { writtenText } from '@shared/stand-ins/texts'
import { serializePlainTextToHtml } from '@shared/text/editor-html'
import { getPlainTextFromEditorContent } from '@shared/text/plain-text'
import { pickFields } from '@shared/values'
import type { ProjectWorkspace } from '@shared/workspace/types'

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

/** A script whose chapter was deleted is nobody's text any more, and a chapter with text needs none of the board's. */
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
  const isWrittenThere =
    scriptDraft?.status !== 'candidate' && chapter && store.getChapterWordCount(chapter.id, projectId) > 0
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

/** Where the author has written something else than the board, the episodes around it go on from that, not from the outline. */
function withOutcome(store: AppStore, projectId: string, slot: FusionEpisodeSlot): FusionEpisodeSlot {
  const { draft, scriptDraft } = slot
  const chapter = chapterOf(store, slot, projectId)
  if (!draft || !scriptDraft || !chapter) return slot
  const summary = toldPlot(store.getProjectWorkspace(projectId), chapter, scriptDraft.screenplay)
  return { ...slot, draft: { ...draft, conflict: '', summary, endingHook: '' } }
}

const TOLD_LENGTH = 600

/** The next episode goes on from what the author has put behind this one. */
async function withOwnBehind(
  store: AppStore,
  projectId: string,
  { episodes }: FusionWorkspaceState,
  slot: FusionEpisodeSlot,
): Promise<FusionEpisodeSlot> {
  const { draft, scriptDraft } = slot
  const book = chaptersOfBook(store.getProjectWorkspace(projectId).chapters)
  const at = book.findIndex(({ id }) => id === slot.chapterId)
  if (!draft || scriptDraft?.status !== 'confirmed' || at < 0) return slot
  let { screenplay } = scriptDraft
  for (const chapter of book.slice(at + 1)) {
    if (episodes.some(({ chapterId }) => chapterId === chapter.id)) break
    const text = getPlainTextFromEditorContent((await store.peekChapterBody(chapter, projectId)) ?? '')
    if (text) screenplay += `\n\n【接着是作者另写的“${chapter.title}”】\n${text.slice(-TOLD_LENGTH)}`
  }
  if (screenplay === scriptDraft.screenplay) return slot
  return { ...slot, draft: { ...draft, endingHook: '' }, scriptDraft: { ...scriptDraft, screenplay } }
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

/** For a request on the episodes `asked`: the board itself keeps what its candidates were made from. */
export async function withFormalTexts(
  store: AppStore,
  board: FusionWorkspaceState,
  asked: readonly number[],
  projectId: string,
): Promise<FusionWorkspaceState> {
  const episodes: FusionEpisodeSlot[] = []
  const workspace = store.getProjectWorkspace(projectId)
  const { characters } = workspace
  const renamed = renamedIn(workspace)
  let { continuityLedger } = board
  for (const slot of board.episodes) {
    let present = withNamedItem(await withFormalText(store, slot, projectId), workspace)
    const { scriptDraft } = present
    const isAsked = asked.includes(slot.episodeNumber)
    const mark = sourceMarkOf(slot.scriptDraft?.screenplay ?? '')
    if (scriptDraft?.status === 'confirmed' && !isOfText(mark, scriptDraft.screenplay, renamed)) {
      // So things stood behind the former text.
      if (scriptDraft.continuityLedger === continuityLedger) continuityLedger = ''
      present = { ...present, scriptDraft: { ...scriptDraft, continuityLedger: '' } }
      if (!isAsked) present = withOutcome(store, projectId, present)
    }
    episodes.push(isAsked ? present : await withOwnBehind(store, projectId, board, present))
  }
  const project = store.projects.find(({ id }) => id === projectId)
  const market = project?.targetPlatform ? pickFields([project], 'targetPlatform', 'dramaMode')[0] : undefined
  return withPresentNames(withoutFormerTies({ ...board, ...market, continuityLedger, episodes }, workspace), characters)
}

// Takes what the AI wrote into a board.
import type { AdaptationDialogueAnchor } from '@shared/adaptation/source-evidence'
import { validateOriginalDialogueAnchors } from '@shared/adaptation/source-evidence'
import { nowIso } from '@shared/values'
import { type BoardChange, changeEpisode, changeGroup, staleScript } from './board'
import { withLedger } from './continuity'
import { writtenBefore } from './formal-outline'
import { currentInputFingerprint, type FusionEpisodeEvidence, materialFingerprint } from './source-material'
import type {
  FusionEpisodeOutline,
  FusionEpisodeScript,
  FusionScriptGenerationState,
  FusionWorkspaceState,
} from './types'
import { adaptationScriptLengthWarning, normalizeGeneratedTitle, normalizeGeneratedWordTarget } from './words'

/** What an outline or a script is written from, noted before the request goes out. */
export type GenerationInputs = ReturnType<typeof noteInputs>

export function noteInputs(board: FusionWorkspaceState, episodeNumber: number, evidence: FusionEpisodeEvidence) {
  return {
    evidence,
    fingerprint: currentInputFingerprint(board, episodeNumber, evidence),
    material: materialFingerprint(board, episodeNumber, evidence),
    /** The time of the outline on each board that takes it: a script fits only the very same outline. */
    notedAt: nowIso(),
  }
}

function checkedAnchors(anchors: readonly AdaptationDialogueAnchor[], { sourceEvidence }: FusionEpisodeEvidence) {
  const { valid, downgraded } = validateOriginalDialogueAnchors(anchors, sourceEvidence)
  return [...valid, ...downgraded]
}

const chapterIdsOf = ({ sourceEvidence }: FusionEpisodeEvidence) => sourceEvidence.map(({ chapterId }) => chapterId)

/** An outline whose material changed while it was being written is out of date at once. */
export function storeOutline(
  board: FusionWorkspaceState,
  outline: FusionEpisodeOutline,
  { evidence, fingerprint, material, notedAt }: GenerationInputs,
  instruction: string,
): FusionWorkspaceState {
  const { episodeNumber, title, wordTarget, conflict, summary, endingHook, sourceEvidenceRefs } = outline
  return changeEpisode(board, episodeNumber, (episode) => ({
    ...episode,
    draft: {
      title: normalizeGeneratedTitle(board.projectKind, episodeNumber, title),
      wordTarget: normalizeGeneratedWordTarget(board.projectKind, wordTarget),
      conflict,
      summary,
      endingHook,
      sourceEvidenceRefs: sourceEvidenceRefs.length > 0 ? sourceEvidenceRefs : chapterIdsOf(evidence),
      dialogueAnchors: checkedAnchors(outline.dialogueAnchors, evidence),
      sourceEvidence: evidence.sourceEvidence,
      inputFingerprint: fingerprint,
      generatedAt: notedAt,
      instruction,
      status: 'candidate',
    },
    written: writtenBefore(episode),
    dirty: materialFingerprint(board, episodeNumber, evidence) !== material,
    scriptDraft: staleScript(episode.scriptDraft),
  }))
}

/** A group is busy from its request to its answer. */
export const beginGroup =
  (groupId: string): BoardChange =>
  (board) =>
    changeGroup(board, groupId, (group) => ({ ...group, reviewStatus: 'running', error: '', updatedAt: nowIso() }))

export const endGroup =
  (groupId: string, error = ''): BoardChange =>
  (board) =>
    changeGroup(board, groupId, (group) => ({ ...group, reviewStatus: 'ready', error, updatedAt: nowIso() }))

const changeScriptState = (
  board: FusionWorkspaceState,
  changes: Partial<FusionScriptGenerationState>,
): FusionWorkspaceState => ({
  ...board,
  scriptGenerationState: { ...board.scriptGenerationState, ...changes, updatedAt: nowIso() },
})

/** Failures of other episodes stay, until these are written too. */
export const beginScripts =
  (requestedStart: number, requestedEnd: number): BoardChange =>
  (board) =>
    changeScriptState(board, {
      status: 'running',
      requestedStart,
      requestedEnd,
      completedEpisodes: [],
      currentEpisode: undefined,
      failedEpisodes: board.scriptGenerationState.failedEpisodes.filter(
        (number) => number < requestedStart || number > requestedEnd,
      ),
      error: '',
    })

export const endScripts =
  (error = ''): BoardChange =>
  (board) =>
    changeScriptState(board, { status: error ? 'failed' : 'idle', currentEpisode: undefined, error })

export const failScript =
  (episodeNumber: number, error: string): BoardChange =>
  (board) =>
    changeScriptState(board, {
      failedEpisodes: [...new Set([...board.scriptGenerationState.failedEpisodes, episodeNumber])],
      error,
    })

interface ScriptResult {
  script: Pick<FusionEpisodeScript, 'screenplay'> & Partial<FusionEpisodeScript>
  inputs: GenerationInputs
  instruction: string
  /** Beside those that the script brings. */
  warnings: readonly string[]
}

/** The fingerprint stays that of the request, so a script whose outline or material changed meanwhile is refused later. */
export function storeScript(
  board: FusionWorkspaceState,
  episodeNumber: number,
  { script, inputs, instruction, warnings }: ScriptResult,
): FusionWorkspaceState {
  const { evidence, fingerprint, notedAt } = inputs
  const { screenplay, continuityLedger = '', validationWarnings = [] } = script
  const told = withLedger(board, continuityLedger, { through: episodeNumber, written: 'script' })
  const stored = changeEpisode(told, episodeNumber, (episode) => ({
    ...episode,
    scriptDraft: {
      episodeNumber,
      title: script.title ?? '',
      screenplay,
      durationSeconds: script.durationSeconds ?? 0,
      sceneCount: script.sceneCount ?? 0,
      continuityLedger,
      sourceEvidenceRefs: script.sourceEvidenceRefs ?? chapterIdsOf(evidence),
      dialogueAnchors: checkedAnchors(script.dialogueAnchors ?? [], evidence),
      validationWarnings: [
        ...new Set([...validationWarnings, ...adaptationScriptLengthWarning(screenplay), ...warnings]),
      ],
      inputFingerprint: fingerprint,
      generatedAt: notedAt,
      instruction: instruction || board.globalInstruction,
      status: 'candidate',
      error: '',
    },
  }))
  return changeScriptState(stored, {
    status: 'running',
    completedEpisodes: [...new Set([...board.scriptGenerationState.completedEpisodes, episodeNumber])],
    currentEpisode: episodeNumber,
  })
}

/** A request ends with the studio that sent it, but the board remembers it as under way. */
export const isInterrupted = ({ groups, scriptGenerationState }: FusionWorkspaceState): boolean =>
  scriptGenerationState.status === 'running' || groups.some(({ reviewStatus }) => reviewStatus === 'running')

export function endInterrupted(board: FusionWorkspaceState): FusionWorkspaceState {
  const groups = board.groups.map((group) =>
    group.reviewStatus === 'running' ? { ...group, reviewStatus: 'stale' as const } : group,
  )
  const isRunning = board.scriptGenerationState.status === 'running'
  return { ...(isRunning ? endScripts()(board) : board), groups }
}

// What the scripts that are already in the project have established. Later requests trust it more than outlines.
import { createPeopleReader } from '@shared/episodes/people-in'
import { asText, nowIso, pickFields, trimmedList } from '@shared/values'
import { lacksOutline, placeOf } from './board'
import { compactText } from './compact'
import type {
  FusionActiveCharacter,
  FusionContinuitySnapshot,
  FusionEpisodeProgress,
  FusionSeenSpan,
} from './continuity-types'
import type { FusionEpisodeSlot, FusionWorkspaceState } from './types'

const MAX_LISTED = 20
const RECENT_THREADS = 6
const RECENT_BEATS = 8
const LEDGER_LENGTH = 1800

function progressOf(slot: FusionEpisodeSlot, peopleIn: (text: string) => readonly string[]): FusionEpisodeProgress {
  const { episodeNumber, draft, scriptDraft: script } = slot
  const text = `${script?.screenplay ?? ''}\n${draft?.summary ?? ''}`
  return {
    episodeNumber,
    title: compactText(draft?.title || script?.title, 120),
    summary: compactText(draft?.summary, 700),
    sourceEvidenceRefs: trimmedList(script?.sourceEvidenceRefs ?? draft?.sourceEvidenceRefs, { maxItems: MAX_LISTED }),
    characterIds: [...new Set(peopleIn(text))],
    endingHook: compactText(draft?.endingHook, 240),
    screenplayTail: asText(script?.screenplay).slice(-900),
  }
}

function spanOf(progress: readonly FusionEpisodeProgress[], ...characterIds: string[]): FusionSeenSpan {
  const seen = progress.filter((entry) => characterIds.every((id) => entry.characterIds.includes(id)))
  return { firstSeenEpisode: seen[0]?.episodeNumber ?? 0, lastSeenEpisode: seen.at(-1)?.episodeNumber ?? 0 }
}

/** The text of such an episode stands in the project. */
export const isWritten = ({ appliedAt, scriptDraft }: FusionEpisodeSlot): boolean =>
  appliedAt !== '' && scriptDraft?.status === 'confirmed'

export function buildFusionContinuitySnapshot(
  board: FusionWorkspaceState,
  throughEpisode: number,
): FusionContinuitySnapshot {
  const cast = board.adaptationCharacterLedger
  const peopleIn = createPeopleReader(cast)
  const progress = board.episodes
    .slice(0, placeOf(board.episodes, throughEpisode) + 1)
    .filter(isWritten)
    .map((slot) => progressOf(slot, peopleIn))

  const activeCharacters = cast.flatMap((character): FusionActiveCharacter[] => {
    const span = spanOf(progress, character.id)
    if (span.lastSeenEpisode === 0) return []
    const active = {
      id: character.id,
      name: character.name,
      identity: compactText(character.identity || character.socialStatus, 100),
      dramaticFunction: compactText(character.dramaticFunction || character.protagonistImpact, 180),
      ...span,
      currentGoal: compactText(character.goal, 180),
      relationshipIds: character.relationshipIds.slice(0, MAX_LISTED),
    }
    return [active]
  })
  const activeIds = new Set(activeCharacters.map(({ id }) => id))

  return {
    schemaVersion: 1,
    throughEpisode,
    adaptationRunId: board.adaptationRunId,
    sourceContentHash: board.adaptationSourceContentHash,
    generatedAt: nowIso(),
    authoritativeEpisodeNumbers: progress.map(({ episodeNumber }) => episodeNumber),
    episodeProgress: progress,
    activeCharacters,
    relationshipProgress: board.adaptationRelationshipLedger
      .filter(({ fromCharacterId, toCharacterId }) => activeIds.has(fromCharacterId) && activeIds.has(toCharacterId))
      .map((tie) => ({
        ...pickFields([tie], 'id', 'fromCharacterId', 'toCharacterId', 'type')[0]!,
        description: compactText(tie.description, 240),
        ...spanOf(progress, tie.fromCharacterId, tie.toCharacterId),
        status: tie.userDecision,
      })),
    openThreads: progress.slice(-RECENT_THREADS).flatMap(({ endingHook }) => endingHook || []),
    resolvedBeats: progress
      .slice(-RECENT_BEATS)
      .map(({ episodeNumber, summary }) => `第${episodeNumber}集：${summary}`),
    continuityLedger: (progress.at(-1)?.screenplayTail || board.continuityLedger).slice(0, LEDGER_LENGTH),
    inputFingerprint: `continuity-local-${throughEpisode}-${progress.length}`,
  }
}

const ledgerOf = ({ scriptDraft }: FusionEpisodeSlot): string =>
  scriptDraft && scriptDraft.status !== 'stale' ? scriptDraft.continuityLedger.trim() : ''

/**
 * The scripts before the episode tell best how things stand. The board's own ledger tells it behind the last outline, so
 * only an outline that goes on from there gets it, as long as it is not that of an outline which no longer holds, or of
 * a script that isn't the last.
 */
function ledgerBefore(board: FusionWorkspaceState, episodeNumber: number): string {
  const place = placeOf(board.episodes, episodeNumber)
  const earlier = board.episodes.slice(0, place)
  const last = earlier.findLast(ledgerOf)
  const isBehind = ({ scriptDraft }: FusionEpisodeSlot) => scriptDraft?.continuityLedger === board.continuityLedger
  const isOutdated = !!board.continuityLedger && board.episodes.some((slot) => slot !== last && isBehind(slot))
  const outline = earlier.findLast(({ draft }) => draft)?.draft
  const isRetold = outline?.isEdited && !outline.endingHook
  const isOutlined = board.episodes.slice(place).some(({ draft }) => draft)
  const goesOn = !isOutlined && !board.episodes.slice(place + 1).some(ledgerOf)
  const until = last?.draft && last.draft !== outline ? `（写到《${last.draft.title}》为止）` : ''
  return goesOn && !isOutdated && !isRetold ? board.continuityLedger : last ? until + ledgerOf(last) : ''
}

/** The board as a request for this episode may know it: nothing that comes later has happened yet. */
export function boardBefore(present: FusionWorkspaceState, episodeNumber: number): FusionWorkspaceState {
  const board = { ...present, continuityLedger: ledgerBefore(present, episodeNumber) }
  const last = board.episodes.slice(0, placeOf(board.episodes, episodeNumber)).findLast(isWritten)
  return { ...board, activeContinuitySnapshot: last ? buildFusionContinuitySnapshot(board, last.episodeNumber) : null }
}

/** What has been told up to this episode does not take the place of what a later one has established. */
export function withLedger(
  board: FusionWorkspaceState,
  continuityLedger: string,
  { through, written }: { through: number; written: 'outline' | 'script' },
): FusionWorkspaceState {
  const isOvertaken = board.episodes.some(
    (slot) =>
      slot.episodeNumber > through &&
      ((slot.scriptDraft && slot.scriptDraft.status !== 'stale') || (written === 'outline' && !lacksOutline(slot))),
  )
  const isNew = continuityLedger !== '' && !(isOvertaken && board.continuityLedger)
  return isNew ? { ...board, continuityLedger } : board
}

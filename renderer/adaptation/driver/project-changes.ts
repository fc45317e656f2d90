// The board of a project is made of copies. What is changed in the adaptation since comes over when its author says so.
import { buildAdaptationFusionSnapshots, cardMark } from '@shared/adaptation/fusion-import'
import type { AdaptationRun } from '@shared/adaptation/run-types'
import { toneInstruction } from '@shared/adaptation/tone'
import { editAdaptationCard } from '@shared/fusion/edits'
import { addStagedSource, findAdaptationCard, removeMacroSource, removeStagedSource } from '@shared/fusion/placement'
import { toldStages } from '@shared/fusion/prompt-material'
import { compactCharacters } from '@shared/fusion/script-context'
import type { FusionSourceSnapshot, FusionWorkspaceState } from '@shared/fusion/types'
import { listed } from '@shared/text/listed'
import { isOneOf } from '@shared/values'
import { stageStatusOf } from '../steps/stage-states'

/** `cardOf` answers the card that somebody has in the project. */
export const castOf = (run: AdaptationRun, cardOf = (_id: string): string | undefined => undefined) => ({
  adaptationCharacterLedger: run.characters
    .filter(({ userDecision }) => isOneOf(userDecision, ['keep', 'split']))
    .map((character) => ({ ...character, characterId: cardOf(character.id) })),
  adaptationRelationshipLedger: run.relationships.filter(({ userDecision }) =>
    isOneOf(userDecision, ['keep', 'transform']),
  ),
  adaptationCharacterMergeLedger: run.characterMergeLedger,
  adaptationOmittedCharacters: run.characters.flatMap(({ name, userDecision }) =>
    userDecision === 'omit' ? name : [],
  ),
})

/** A tone counts once it is confirmed. */
export function withTone(board: FusionWorkspaceState, { toneProfile }: AdaptationRun): FusionWorkspaceState {
  const [former, present] = [toneInstruction(board.adaptationToneProfile), toneInstruction(toneProfile)]
  if (toneProfile?.status !== 'confirmed' || former === present) return board
  const globalInstruction = board.globalInstruction.replace(former, () => present)
  return { ...board, adaptationToneProfile: toneProfile, globalInstruction }
}

/** The names, by what an episode is told. */
type Told = ReadonlyMap<string, string>

const stagesOf = ({ adaptationStageContract: stages }: FusionWorkspaceState): Told =>
  new Map(stages.map((stage) => [JSON.stringify(toldStages([stage])), stage.title]))

const peopleOf = ({
  adaptationCharacterLedger: cast,
  adaptationRelationshipLedger: ties,
}: FusionWorkspaceState): Told =>
  new Map(
    cast.map((person) => {
      const own = ties.filter(({ fromCharacterId: from, toCharacterId: to }) => isOneOf(person.id, [from, to]))
      const told = [compactCharacters([person]), own.map(({ type, description }) => [type, description])]
      return [JSON.stringify(told), person.name]
    }),
  )

const differing = (before: Told, now: Told) =>
  [...before, ...now].flatMap(([told, name]) => (before.has(told) && now.has(told) ? [] : name))

/**
 * What is taken over: `copied` is all but the cards that the author may have rewritten on the board. About these he is
 * asked by itself, and with `kept` they know his answer.
 */
export type TakenPart = 'copied' | 'rewritten' | 'kept'

/** Without `now` the adaptation has left the card out. */
function withCard(board: FusionWorkspaceState, cardId: string, part: TakenPart, now?: FusionSourceSnapshot) {
  const held = findAdaptationCard(board, cardId)
  if (!held) return now && part === 'copied' ? addStagedSource(board, now) : board
  const mark = cardMark(held)
  const isCopy = held.takenAs === mark
  if (isCopy !== (part === 'copied') || (now ? [mark, held.takenAs].includes(now.takenAs) : !isCopy)) return board
  if (!now) {
    const unstaged = removeStagedSource(board, held.id)
    return board.groups.reduce((rest, group) => removeMacroSource(rest, group.id, held.id), unstaged)
  }
  const { startUnit: _start, endUnit: _end, granularity: _, ...text } = now
  const { label, content } = held
  const told = part === 'kept' ? { label, content, takenAs: now.takenAs } : text
  return editAdaptationCard(board, cardId, { ...told, start: held.startUnit, end: held.endUnit })
}

/** The board as the run tells it now, and the names of what is different there. Stages and people wait until they are confirmed. */
export function withPresentRun(before: FusionWorkspaceState, run: AdaptationRun, part: TakenPart = 'copied') {
  const cards = new Map(before.adaptationCharacterLedger.map(({ id, characterId }) => [id, characterId]))
  let board = before
  if (part === 'copied')
    board = {
      ...withTone(before, run),
      ...(stageStatusOf(run, 'stages') === 'confirmed' && { adaptationStageContract: run.stages }),
      ...(stageStatusOf(run, 'characters') === 'confirmed' && castOf(run, (id) => cards.get(id))),
    }
  const { sourceFileName } = before.stagedSources[0] ?? {}
  const snapshots = new Map(buildAdaptationFusionSnapshots(run, sourceFileName).map((card) => [card.cardId, card]))
  const changed = run.plotCards.filter(({ id }) => {
    const held = board
    // One that was handed over and is gone was taken away on the board.
    const isNew = !run.fusionImport?.selectedCardIds.includes(id)
    if (isNew || findAdaptationCard(held, id)) board = withCard(held, id, part, snapshots.get(id))
    return board !== held
  })
  const lists = {
    剧情卡: changed.map(({ title }) => title),
    角色: differing(peopleOf(before), peopleOf(board)),
    阶段: differing(stagesOf(before), stagesOf(board)),
    全书基调: board.adaptationToneProfile === before.adaptationToneProfile ? [] : [run.toneProfile?.coreTone ?? ''],
  }
  const changes = Object.entries(lists).flatMap(([kind, list]) => {
    const names = [...new Set(list)]
    return names.length > 0 ? `${kind}：${listed(names, '个', 10)}` : []
  })
  return { board, changes }
}

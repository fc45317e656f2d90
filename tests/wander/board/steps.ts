// What an author does on the board, and with the project beside it.

import { chapterOf, withFormalOutline } from '@renderer/fusion/formal-texts'
import { reviewStatusOf } from '@renderer/fusion/labels'
import { findEpisode, groupEpisodes, lacksOutline } from '@shared/fusion/board'
import { editOutline } from '@shared/fusion/edits'
import { removeMacroSource, removeSource } from '@shared/fusion/placement'
import type { FusionEpisodeGroup, FusionEpisodeSlot } from '@shared/fusion/types'
import type { Random } from '../../torture/random'
import { Fault, type Step, type Steps } from '../author'
import { KEEPING_STEPS } from '../keeping-steps'
import { linesIn } from '../marks'
import { CHAPTER_STEPS, PLAN_STEPS } from '../steps'
import { checkPaid, watchProject } from './oracles'
import { type BoardPage, cardOf, type Planner } from './planner'

const onBoard = (
  weight: number,
  run: (planner: Planner, page: BoardPage, random: Random) => unknown,
  moves?: Step['moves'],
): Step<Planner> => ({
  ...{ weight, moves },
  async run(planner, random) {
    const checkProject = watchProject(planner)
    const done = await planner.plan(random, (page) => run(planner, page, random))
    if (done !== false) checkProject()
    return done
  },
})

/** What can be taken back: it is, and done again. */
const revocable = (weight: number, run: (planner: Planner, page: BoardPage, random: Random) => unknown) =>
  onBoard(weight, async (planner, page, random) => {
    const before = planner.portrayBoard()
    if ((await run(planner, page, random)) === false) return false
    const after = planner.portrayBoard()
    if (after === before || random.chance(0.5)) return
    const { studio } = page
    for (const [kind, wanted] of [
      ['undo', before],
      ['redo', after],
    ] as const) {
      studio[kind]()
      const now = planner.portrayBoard()
      if (now !== wanted) throw new Fault(`board-${kind}`, `\n${wanted}\n  became\n${now}`)
    }
  })

/** Mostly he goes on in the order of the board. */
const pickNext = <T>(random: Random, choices: readonly T[]): T | undefined =>
  random.chance(0.75) ? choices[0] : random.shuffle(choices)[0]

/** One of the episodes for which the page has the button. */
const pickSlot = ({ slots }: Planner, random: Random, has: (slot: FusionEpisodeSlot) => unknown) =>
  pickNext(random, slots.filter(has))

/** Back or forth: whatever outline comes with that is what he wants. */
const travel = (planner: Planner, work: () => void) => {
  const before = new Map(planner.board.episodes.map(({ episodeNumber, draft }) => [episodeNumber, draft?.summary]))
  work()
  for (const { episodeNumber, draft } of planner.board.episodes)
    if (before.get(episodeNumber) !== draft?.summary) planner.ordered.add(episodeNumber)
  checkPaid(planner)
}

async function writeIn(planner: Planner, { actions }: BoardPage, slot: FusionEpisodeSlot): Promise<void> {
  const { store, projectId } = planner
  const { episodeNumber, scriptDraft } = slot
  const former = chapterOf(store, slot, projectId)
  const card = cardOf(findEpisode(planner.board, episodeNumber)!)
  await actions.applyScript(episodeNumber)
  const now = findEpisode(planner.board, episodeNumber)!
  if (now.scriptDraft?.status !== 'confirmed') {
    if (planner.paid.has(card)) throw new Fault('script-refused', `${card}: ${planner.notes.at(-1)}`)
    return
  }
  const chapter = chapterOf(store, now, projectId)
  if (!chapter) throw new Fault('script-nowhere', `${episodeNumber}`)
  if (former ? former.id !== chapter.id : planner.textOf(chapter.id).length > 0)
    throw new Fault('script-elsewhere', `${episodeNumber} is in ${chapter.title}, not in ${former?.title}`)
  // The outline that it was written from may still wait.
  if (now.draft?.status === 'candidate') planner.ordered.add(episodeNumber)
  planner.keep(chapter.id)
  planner.means(chapter.id, linesIn(scriptDraft!.screenplay))
}

const isOffered = ({ scriptDraft }: FusionEpisodeSlot) => scriptDraft?.status === 'candidate'

const dropped = () => new Event('drop')

export const BOARD_STEPS: Steps<Planner> = {
  layBlock: revocable(4, (planner, { drag }, random) => {
    const serial = ++planner.serial
    const source = { sourceTitle: '灯船', sourceFileName: '', unitLabel: '章', granularity: 'single' } as const
    const range = { startUnit: serial, endUnit: serial }
    const ids = { id: `block-${serial}`, documentId: `document-${serial}`, referenceWorkId: 'work' }
    drag.start({ block: { ...source, ...range, ...ids, label: `第${serial}章`, content: '仇人当场认亲。' } })
    if (random.chance(0.3)) drag.dropOnGroupHead(random.pick(planner.board.groups).id, dropped())
    else drag.dropOnEpisode(random.pick(planner.board.episodes).episodeNumber, dropped())
  }),
  moveBlock: revocable(3, (planner, { drag }, random) => {
    const slot = pickSlot(planner, random, ({ sourceBlocks }) => sourceBlocks.length > 0)
    if (!slot) return false
    drag.start({ episodeNumber: slot.episodeNumber, blockId: random.pick(slot.sourceBlocks).id })
    const place = random.between(1, 5)
    if (place === 1) drag.dropOnStaging(dropped())
    else if (place === 2) drag.dropOnGroupHead(random.pick(planner.board.groups).id, dropped())
    else drag.dropOnEpisode(random.pick(planner.board.episodes).episodeNumber, dropped())
  }),
  removeBlock: revocable(2, (planner, { studio }, random) => {
    const slot = pickSlot(planner, random, ({ sourceBlocks }) => sourceBlocks.length > 0)
    const group = random.shuffle(planner.board.groups.filter(({ macroSources }) => macroSources.length > 0))[0]
    if (slot && (!group || random.chance(0.6)))
      studio.updateState((board) => removeSource(board, slot.episodeNumber, slot.sourceBlocks[0]!.id))
    else if (group) studio.updateState((board) => removeMacroSource(board, group.id, group.macroSources[0]!.id))
    else return false
  }),
  editOutline: revocable(3, (planner, { studio }, random) => {
    const slot = pickSlot(planner, random, ({ draft }) => draft)
    if (!slot) return false
    const { episodeNumber } = slot
    const { title, conflict, summary, status } = withFormalOutline(slot, planner.store).draft!
    const text = { title, conflict: conflict || '两人反目', summary: `${planner.plot()}半夜翻墙进了库房。` }
    const seen = status === 'confirmed' ? { title, conflict, summary } : undefined
    planner.ordered.add(episodeNumber)
    studio.updateState((board) => editOutline(board, episodeNumber, text, seen))
  }),
  orderOutline: onBoard(2, ({ board, ordered }, { actions }, random) => {
    const { episodeNumber } = random.pick(board.episodes)
    ordered.add(episodeNumber)
    actions.openSingleEpisode(episodeNumber)
  }),
  orderOutlines: onBoard(5, ({ board }, { actions }, random) =>
    actions.openBatchRequirement(random.chance(0.7) ? pickNext(random, board.groups) : undefined),
  ),
  confirmGroup: onBoard(
    6,
    async (planner, { actions }, random) => {
      const statusOf = (group: FusionEpisodeGroup) =>
        reviewStatusOf(group, groupEpisodes(group, { ...planner.board, episodes: planner.slots }))
      const group = pickNext(
        random,
        planner.board.groups.filter((each) => statusOf(each) !== 'approved'),
      )
      if (!group) return false
      if (statusOf(group) !== 'ready') actions.openBatchRequirement(group)
      await planner.wait()
      const present = planner.board.groups.find(({ id }) => id === group.id)!
      if (statusOf(present) === 'ready') await actions.approveGroup(present)
    },
    'order',
  ),
  confirmOutline: onBoard(
    3,
    async (planner, { actions }, random) => {
      const slot = pickSlot(planner, random, ({ draft }) => draft?.status === 'candidate')
      return slot ? actions.applySingleEpisode(slot) : false
    },
    'order',
  ),
  orderScript: onBoard(4, (planner, { actions }, random) => {
    const slot = pickSlot(planner, random, (each) => !lacksOutline(each))
    return slot ? actions.requestEpisodeScriptGeneration(slot.episodeNumber) : false
  }),
  orderScripts: onBoard(2, ({ board }, { actions }, random) => actions.openScriptBatch(random.pick(board.groups))),
  putIn: onBoard(
    6,
    (planner, page, random) => {
      const slot = pickSlot(planner, random, isOffered)
      return slot ? writeIn(planner, page, slot) : false
    },
    'order',
  ),
  /** He goes back on what he has done, and back to it. On both ways he may take what the cards offer. */
  goBack: onBoard(
    4,
    async (planner, page, random) => {
      const { studio } = page
      if (!studio.canUndo) return false
      for (const way of [studio.undo, studio.redo]) {
        for (let at = random.between(1, 5); at > 0; at--) travel(planner, way)
        if (random.chance(0.5)) for (const slot of planner.slots.filter(isOffered)) await writeIn(planner, page, slot)
      }
    },
    'order',
  ),
  /** Beside the board, in the plan. */
  insertPlot: {
    weight: 2,
    moves: 'order',
    async run(planner, random) {
      const { store } = planner
      if (!store.outlineItems.length) return false
      const { volumeId } = random.pick(store.outlineItems)
      store.createOutlineItem({ title: planner.name(), summary: `${planner.plot()}被人调了包。`, volumeId })
    },
  },
  undoBoard: onBoard(3, (planner, { studio }) => studio.canUndo && travel(planner, studio.undo)),
  redoBoard: onBoard(2, (planner, { studio }) => studio.canRedo && travel(planner, studio.redo)),
}

const { reopen, otherWindow } = KEEPING_STEPS
/** What lies in another group than its number says has no place beside the board. */
const { moveVolume, ...writing } = CHAPTER_STEPS
const { planAhead, ...planning } = PLAN_STEPS

/** Nothing is in the project before he has confirmed something. */
export const PLANNER_STEPS = {
  ...Object.fromEntries(
    Object.entries({ ...writing, ...planning, reopen, otherWindow } as Steps<Planner>).map(([name, step]) => [
      name,
      { ...step, run: async (planner, random) => planner.chapters.length > 2 && step.run(planner, random) },
    ]),
  ),
  ...BOARD_STEPS,
} as Steps<Planner>

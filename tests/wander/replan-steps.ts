// What an author does with a planned book before all of it is written.
import {
  bindOutlineItem,
  outlineBindingOptions,
  readChapterInfo,
  saveChapterInfo,
  tellItem,
} from '@renderer/chapter-studio/dialogs/chapter-info'
import { expandVolume } from '@renderer/workbench/outline/outline-expansion'
import { createProjectWorkspaceSeed } from '@shared/opening/blank-seed'
import { readUnitTitle } from '@shared/text/unit-titles'
import type { Random } from '../torture/random'
import type { Author, Steps } from './author'
import { numberOf } from './marks'

const planned = (author: Author, number: number) => ({
  ...{ title: author.titled(number, author.name()), wordTarget: '', conflict: '' },
  summary: `${author.plot()}烧了那本账。`,
})

/** One of the chapters, and another plot from the list that its page offers. */
function pickPlot(author: Author, random: Random) {
  const chapter = random.pick(author.chapters)
  const plots = outlineBindingOptions(author.store, chapter).filter(({ value }) => value !== chapter.outlineItemId)
  return { chapter, plot: random.shuffle(plots)[0] }
}

export const REPLAN_STEPS: Steps = {
  /** Only a new book is opened so. Each plot has its blank chapter. */
  openPlanned: {
    weight: 0,
    moves: 'order',
    async run(author, random) {
      const { store, kind, chapters, written } = author
      if (written.length || chapters.length > 1 || store.outlineItems.length) return false
      const values = { title: '书', genre: '悬疑', projectKind: kind, premise: '', shouldGenerate: true }
      const outlineItems = Array.from({ length: random.between(3, 9) }, (_, at) => planned(author, at + 1))
      const seed = createProjectWorkspaceSeed({ ...values, novelLength: 'long' }, { outlineItems })
      author.projectId = store.createProjectWorkspace(seed)
    },
  },
  completeVolume: {
    weight: 2,
    // A blank chapter goes to the plot that it gets.
    moves: 'order',
    async run(author, random) {
      const { store, host } = author
      const entries = Array.from({ length: random.between(1, 4) }, (_, at) => planned(author, at + 1))
      host.model.next.result = { entries }
      await expandVolume(store, store.currentProject!, random.pick(store.outlineVolumes))
    },
  },
  choosePlot: {
    weight: 3,
    moves: 'order',
    async run(author, random) {
      const { store, isDrama } = author
      const { chapter, plot } = pickPlot(author, random)
      // An episode and its plot have one number.
      if (!plot || isDrama) return false
      if (random.chance(0.5)) return tellItem(store, chapter, plot.value)
      const form = readChapterInfo(store, chapter)
      bindOutlineItem(store, chapter, form, plot.value)
      saveChapterInfo(store, chapter.id, form)
    },
  },
  callAsPlot: {
    weight: 1,
    moves: 'order',
    async run(author, random) {
      const { chapter, plot } = pickPlot(author, random)
      const name = plot?.value && readUnitTitle(plot.label.split(' · ')[0]!)?.name
      return !!name && author.retitle(chapter.id, author.titled(numberOf(chapter.title) || 1, name))
    },
  },
}

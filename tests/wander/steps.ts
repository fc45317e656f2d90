// What an author does with the chapters and the plan of his book.
import { readChapterInfo, saveChapterInfo } from '@renderer/chapter-studio/dialogs/chapter-info'
import { bookOf } from '@shared/chapters/book'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import { type Author, Fault, type Steps } from './author'
import { FILE_STEPS } from './file-steps'
import { KEEPING_STEPS } from './keeping-steps'
import { MADE_STEPS } from './made-steps'
import { isScene, numberOf } from './marks'
import { REPLAN_STEPS } from './replan-steps'
import { TALK_STEPS } from './talk-steps'

const without = (list: readonly string[], at: number) => list.toSpliced(at, 1)

/** A new chapter behind another one. What the studio takes for its plan is that of a later one. */
async function addBehind(author: Author, id: string): Promise<string> {
  const { store } = author
  const { volumeId, title } = author.chapter(id)
  const added = store.createChapter(volumeId)
  await author.save()
  if (author.chapter(added).outlineItemId)
    saveChapterInfo(store, added, { ...readChapterInfo(store, author.chapter(added)), outlineItemId: '' })
  const siblings = () => author.chapters.filter((chapter) => chapter.volumeId === volumeId).map((chapter) => chapter.id)
  while (siblings().indexOf(added) > siblings().indexOf(id) + 1) store.repositionChapter(added, 'up')
  await author.retitle(added, author.titled(numberOf(title) + 1))
  return added
}

/** Copies are no part of a team's book, which can't be left empty. */
const canRemove = ({ chapters }: Author) => chaptersOfBook(chapters).length > 2

async function remove(author: Author, id: string): Promise<void> {
  const { store } = author
  const planned = author.isDrama && store.outlineItems.find((item) => item.id === author.chapter(id).outlineItemId)
  if (!store.deleteChapter(id)) throw new Fault('delete', author.chapter(id).title)
  // With what was made from it, as the question before says. They stay away when a teammate's edit brings the chapter back.
  author.kept = author.kept.filter((version) => version.id !== id)
  for (const texts of Object.values(author.made)) texts.delete(id)
  // Its episode would come back, as the question before says.
  if (planned) await store.deleteOutlineItem(planned.id)
}

export const CHAPTER_STEPS: Steps = {
  type: {
    weight: 6,
    async run(author, random) {
      const { id } = random.pick(author.chapters)
      const text = author.textOf(id)
      const at = random.chance(0.3) ? random.between(0, text.length) : text.length
      await author.write(id, text.toSpliced(at, 0, ...author.sentences(random, 1, random.chance(0.1) ? 30 : 4)))
    },
  },
  correct: {
    weight: 3,
    async run(author, random) {
      if (!author.written.length) return false
      const { id } = random.pick(author.written)
      const text = author.textOf(id)
      await author.write(id, text.with(random.between(0, text.length - 1), author.sentence(random)))
    },
  },
  cut: {
    weight: 2,
    async run(author, random) {
      const { id } = random.pick(author.chapters)
      const text = author.textOf(id)
      if (text.length < 2) return false
      await author.write(id, without(text, random.between(0, text.length - 1)))
    },
  },
  typeOver: {
    weight: 2,
    async run(author, random) {
      const long = author.chapters.filter(({ id }) => author.textOf(id).length > 22)
      if (!long.length) return false
      const { id } = random.pick(long)
      author.keep(id)
      await author.write(id, [author.sentence(random)])
    },
  },
  undo: {
    weight: 3,
    run: async (author, random) =>
      author.textOf(author.store.selectedChapterId).length > 0 && author.undo(random.between(1, 3)),
  },
  renameLead: {
    weight: 1,
    async run(author) {
      const former = author.lead
      author.lead = former === '林晚' ? '苏晚' : '林晚'
      for (const { id } of author.written)
        await author.write(
          id,
          author.textOf(id).map((sentence) => sentence.replaceAll(former, author.lead)),
        )
    },
  },
  retitle: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      const { id, title } = random.pick(author.chapters)
      await author.retitle(id, numberOf(title) ? author.titled(numberOf(title)) : author.name())
    },
  },
  numberOnly: {
    weight: 1,
    // An episode gets a name by itself.
    run: async (author) => !author.isDrama && void (author.namesChapters = !author.namesChapters),
  },
  renumber: { weight: 1, moves: 'titles', run: (author) => author.renumber() },
  countAnew: {
    weight: 1,
    moves: 'titles',
    async run(author) {
      const { outlineVolumes } = author.store
      if (author.isDrama || outlineVolumes.length < 2) return false
      author.countsPerVolume = true
      for (const [at, { id }] of outlineVolumes.entries())
        author.store.updateOutlineVolume(id, { title: `第${at + 1}卷：${author.name()}` })
      await author.renumber()
    },
  },
  move: {
    weight: 2,
    moves: 'order',
    async run(author, random) {
      author.store.repositionChapter(
        random.pick(author.chapters).id,
        random.pick(['first', 'last', 'up', 'down'] as const),
      )
      if (random.chance(0.5)) await author.renumber()
    },
  },
  moveVolume: {
    weight: 1,
    moves: 'order',
    async run(author, random) {
      const { store } = author
      const chapter = random.pick(author.chapters)
      const volumeId = random.pick(store.outlineVolumes).id
      if (volumeId === chapter.volumeId) return false
      saveChapterInfo(store, chapter.id, { ...readChapterInfo(store, chapter), volumeId })
      await author.save()
      if (author.chapter(chapter.id).volumeId !== volumeId) throw new Fault('moveVolume', `${chapter.title} stayed`)
    },
  },
  newChapter: {
    weight: 5,
    moves: 'titles',
    async run(author, random) {
      const volumeId = random.pick(author.store.outlineVolumes).id
      const numbers = chaptersOfBook(author.chapters).flatMap(
        (chapter) => (chapter.volumeId === volumeId && numberOf(chapter.title)) || [],
      )
      const id = author.store.createChapter(volumeId)
      await author.save()
      const { title, outlineItemId } = author.chapter(id)
      const areNumbered = numbers.length > 0 && author.chapters.every((chapter) => numberOf(chapter.title))
      if (!outlineItemId && areNumbered && numberOf(title) !== Math.max(...numbers) + 1)
        throw new Fault('new-number', `${title} after ${numbers}`)
      if (!outlineItemId && random.chance(0.5))
        await author.retitle(id, author.titled(numberOf(title) || author.chapters.length))
      if (random.chance(0.7)) await author.write(id, author.sentences(random, 2, 7))
    },
  },
  split: {
    weight: 3,
    moves: 'titles',
    async run(author, random) {
      const { id } = random.pick(author.chapters)
      const text = author.textOf(id)
      // Nobody leaves the head of a scene behind.
      const places = text.flatMap((_, at) => (at && !isScene(text[at - 1]!) ? at : []))
      if (text.length < 3 || !places.length) return false
      const at = random.pick(places)
      await author.write(id, text.slice(0, at))
      await author.write(await addBehind(author, id), text.slice(at))
      if (random.chance(0.7)) await author.renumber()
    },
  },
  insert: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      await author.write(await addBehind(author, random.pick(author.chapters).id), author.sentences(random, 2, 7))
      if (random.chance(0.7)) await author.renumber()
    },
  },
  merge: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      if (!canRemove(author)) return false
      const { chapters } = author
      const at = random.between(0, chapters.length - 2)
      const [{ id }, { id: next }] = [chapters[at]!, chapters[at + 1]!]
      await author.write(id, [...author.textOf(id), ...author.textOf(next)])
      await remove(author, next)
      if (random.chance(0.5)) await author.renumber()
    },
  },
  deleteChapter: {
    weight: 2,
    moves: 'titles',
    run: async (author, random) => canRemove(author) && remove(author, random.pick(author.chapters).id),
  },
  newVolume: {
    weight: 1,
    async run(author) {
      const count = author.store.outlineVolumes.length
      return count < 4 && author.store.createOutlineVolume({ title: `第${count + 1}卷：${author.name()}` })
    },
  },
  renameVolume: {
    weight: 1,
    run: async (author, random) =>
      !author.countsPerVolume &&
      author.store.updateOutlineVolume(random.pick(author.store.outlineVolumes).id, { title: author.name() }),
  },
  deleteVolume: {
    weight: 1,
    async run({ store }, random) {
      const { id } = random.pick(store.outlineVolumes)
      return store.canDeleteOutlineVolume(id) && store.deleteOutlineVolume(id)
    },
  },
}

export const PLAN_STEPS: Steps = {
  planAhead: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      const { store } = author
      const volumeId = random.pick(store.outlineVolumes).id
      // Episodes are counted through.
      const units = [...author.chapters, ...store.outlineItems].filter(
        (unit) => author.isDrama || unit.volumeId === volumeId,
      )
      const last = Math.max(0, ...units.map(({ title }) => numberOf(title)))
      for (let more = random.between(1, 3), at = 1; at <= more; at++) {
        store.createOutlineItem({ volumeId, title: author.titled(last + at), summary: `${author.plot()}被人调了包。` })
        await author.save()
      }
    },
  },
  planEdit: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      const { outlineItems, updateOutlineItem } = author.store
      if (!outlineItems.length) return false
      const item = random.pick(outlineItems)
      updateOutlineItem(item.id, { ...item, conflict: '', summary: `${author.plot()}其实没有死。` }, { fromForm: true })
    },
  },
  planMove: {
    weight: 1,
    moves: 'order',
    async run({ store }, random) {
      const [item, target] = random.shuffle(store.outlineItems)
      return target !== undefined && store.moveOutlineItem(item!.id, target.id)
    },
  },
  planDelete: {
    weight: 1,
    moves: 'titles',
    async run({ store, textOf }, random) {
      if (!store.outlineItems.length) return false
      const item = random.pick(store.outlineItems)
      const { going } = await store.episodesWithout(item)
      const lost = going.find(({ id }) => textOf(id).length > 0)
      if (lost) throw new Fault('planDelete', `${lost.title} would go with its plan`)
      await store.deleteOutlineItem(item.id)
    },
  },
  writeItem: {
    weight: 2,
    moves: 'titles',
    async run(author, random) {
      const { store } = author
      const free = store.outlineItems.filter(({ id }) => !bookOf(store).chapterOf(id))
      if (!free.length) return false
      const item = random.pick(free)
      const id = store.createChapterFromOutlineItem(item)
      await author.save()
      if (author.textOf(id).length) throw new Fault('writeItem', `took ${author.chapter(id).title} for ${item.title}`)
      if (author.chapter(id).outlineItemId !== item.id) throw new Fault('writeItem', `${item.title} isn't told`)
      if (random.chance(0.7)) await author.write(id, author.sentences(random, 2, 6))
    },
  },
}

export const STEPS: Steps = {
  ...{ ...CHAPTER_STEPS, ...PLAN_STEPS, ...REPLAN_STEPS, ...FILE_STEPS },
  ...{ ...KEEPING_STEPS, ...MADE_STEPS, ...TALK_STEPS },
}

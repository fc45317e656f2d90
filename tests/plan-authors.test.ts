import { startStore } from '@renderer/testing/store-fixture'
import { aChapter, anOutlineItem, aPayload } from '@shared/testing/builders'
import { readUnitTitle } from '@shared/text/unit-titles'
import { expect, test } from 'vitest'
import { createRandom } from './torture/random'

const PLOTS = Array.from('归雾账来夜旧灯盐断渔铜纸暗潮落空远石药绳长白', (sign) => `${sign}船`)
const content = `<p>${'雾还没有散。'.repeat(9)}</p>`

/** He splits, inserts, merges and leaves the order of his plan, but calls what he has planned by its name. */
test.each(Array.from({ length: 20 }, (_, seed) => seed))(
  'author %i has each planned chapter told its own plot',
  async (seed) => {
    const random = createRandom(`author ${seed}`)
    const outlineItems = PLOTS.map((name, at) =>
      anOutlineItem({ id: name, title: `第${at + 1}章：${name}`, summary: name }),
    )
    const first = aChapter({ title: outlineItems[0]!.title, outlineItemId: PLOTS[0], content })
    const { store } = await startStore(aPayload({ chapters: [first], outlineItems }))
    const chapter = (id: string) => store.chapters.find((each) => each.id === id)!
    const nameOf = (id: string) => readUnitTitle(chapter(id).title)?.name ?? ''
    let [todo, serial] = [PLOTS.slice(1), 0]

    function add(name: string, behind?: string): string {
      const id = store.createChapter()
      const former = chapter(id).title
      const place = store.chapters.findIndex((each) => each.id === behind) + 1 || store.chapters.length
      if (nameOf(id) !== name) store.updateChapter(id, { title: name.includes('票') ? name : `第${place}章：${name}` })
      store.tellNamesake(id, former)
      while (behind && store.chapters[place]?.id !== id) store.repositionChapter(id, 'up')
      return id
    }
    const steps: Record<string, () => unknown> = {
      split: () => add(`${nameOf(random.pick(store.chapters).id)}（下）`),
      insert: () => add(`夜宴${++serial}`, random.pick(store.chapters).id),
      own: () => add(`夜宴${++serial}`),
      notice: () => add(random.pick(['求月票', '求推荐票'])),
      merge: () => store.deleteChapter(random.pick(store.chapters).id),
    }
    while (todo.length > 0) {
      if (random.chance(0.3)) random.pick(Object.values(steps))()
      const plot = random.chance(0.1) ? random.pick(todo) : todo[0]!
      todo = todo.filter((name) => name !== plot)
      const id = add(plot)
      expect(chapter(id).outlineItemId).toBe(plot)
      store.updateChapter(id, { content })
      if (random.chance(0.1)) store.updateChapter(id, { title: `第${store.chapters.length}章：夜宴${++serial}` })
    }
  },
)

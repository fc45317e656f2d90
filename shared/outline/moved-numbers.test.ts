import { anOutlineItem, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { withoutGap, withPresentRanges, withRoomFor } from './moved-numbers'

const titles = (list: readonly { title: string }[]) => list.map(({ title }) => title)
/** Groups by their titles, each with the numbers of its episodes. */
function aPlan(groups: Record<string, number[]>) {
  const volumes = Object.keys(groups).map((title) => aVolume({ id: title, title }))
  const items = Object.entries(groups).flatMap(([volumeId, numbers]) =>
    numbers.map((number) =>
      anOutlineItem({ id: `${volumeId}-${number}`, volumeId, title: `第${number}集：甲${number}` }),
    ),
  )
  return { volumes, items }
}

test.each([
  ['full', { '起（第1-3集）': [1, 2, 3], '第4-6集 承': [4, 5, 6] }, '起（第1-4集）', '第5-7集 承', '第7集：甲6'],
  ['with room', { '起（第1-3集）': [1, 2, 3], '第4-9集 承': [4, 5] }, '起（第1-4集）', '第5-9集 承', '第6集：甲5'],
  ['planned only', { 第一至三集: [1, 2, 3], 第四至九集: [] }, '第一至四集', '第四至九集', '第3集：甲3'],
])('a new episode of the first group moves the second one, which is %s', (_, groups, first, second, last) => {
  const { volumes, items } = aPlan(groups)
  const added = anOutlineItem({ id: 'new', volumeId: volumes[0]!.id, title: '第4集：夜宴' })
  const moved = withRoomFor(added.title, items)
  const present = withPresentRanges(volumes, items, [...moved, added])
  expect([...titles(present), moved.at(-1)?.title]).toEqual([first, second, last])
  // Where nobody has planned them, the episodes say it.
  expect(withPresentRanges(volumes, [], [], [items, [...moved, added]])).toEqual(present)
  const left = withoutGap(added.title, moved)
  expect(left).toEqual(items)
  expect(titles(withPresentRanges(present, [...moved, added], left))).toEqual(titles(volumes))
})

test.each([
  ['the plan', '第1-2集', '第1-3集'],
  ['all episodes', '第1-3集', '第1-4集'],
])('a group that tells the range of %s goes on with that', (_, title, expected) => {
  const { volumes, items } = aPlan({ [title]: [1, 2, 3, 4] })
  const three = items.slice(0, 3)
  expect(titles(withPresentRanges(volumes, items.slice(0, 2), three, [three, items]))).toEqual([expected])
})

test('a group that is still to come begins and ends earlier where one was deleted before it', () => {
  const { volumes, items } = aPlan({ '第1-2集': [1, 2], '第4-6集': [3, 4, 5] })
  const filled = [3, 4, 5].reduce(
    (held, count) => withPresentRanges(held, items.slice(0, count - 1), items.slice(0, count)),
    volumes,
  )
  expect(titles(filled)).toEqual(['第1-2集', '第3-5集'])
})

test('a group that is still to come begins earlier with an episode that is moved there, and has all others', () => {
  const { volumes, items } = aPlan({ '第1-5集': [1, 2, 3, 4, 5], '第6-10集': [] })
  const last = items.at(-1)!
  const moved = items.with(-1, { ...last, volumeId: '第6-10集' })
  expect(titles(withPresentRanges(volumes, items, moved))).toEqual(['第1-4集', '第5-10集'])
  // A teammate may delete one and add the first of the next group at once.
  const added = items.slice(0, 4).concat({ ...last, id: 'new', volumeId: '第6-10集' })
  expect(titles(withPresentRanges(volumes, items, added))).toEqual(['第1-4集', '第5-9集'])
})

test('a group keeps its range while two of its episodes are swapped by hand', () => {
  const { volumes, items } = aPlan({ '第1-3集': [1, 2, 3] })
  const halfway = items.with(0, { ...items[0]!, title: '第2集：甲1' })
  const present = withPresentRanges(volumes, items, halfway)
  const swapped = halfway.with(1, { ...items[1]!, title: '第1集：甲2' })
  expect(titles(withPresentRanges(present, halfway, swapped))).toEqual(['第1-3集'])
})

test('numbers stay where each group counts anew, and where another episode has that of the deleted one', () => {
  const { items } = aPlan({ 一: [1, 2, 3], 二: [1, 2] })
  expect(withRoomFor('第2集：夜宴', items)).toEqual(items)
  expect(withoutGap('第2集：夜宴', items.slice(0, 3))).toEqual(items.slice(0, 3))
})

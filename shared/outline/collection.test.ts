import { anOutlineItem, aVolume } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { resolveVolumeUnitRange } from './collection'
import { nextUnitNumber } from './next-number'

test.for([
  ['第11-20集 反击', [], { start: 11, end: 20 }, 11],
  ['第 11 至 20 集', ['第11集：甲', '第十四集：乙'], { start: 11, end: 20 }, 15],
  ['第81-81集', [], { start: 81, end: 81 }, 81],
  ['第5-9集', [], { start: 5, end: 9 }, 10],
  ['反击', ['第3集：甲', 'Episode 5'], { start: 3, end: 5 }, 6],
  ['反击', ['甲', '乙'], { start: 1, end: 2 }, 10],
] as const)('the volume %s with %j', ([title, titles, range, next]) => {
  const volume = aVolume({ title })
  const items = titles.map((itemTitle) => anOutlineItem({ title: itemTitle }))
  const elsewhere = anOutlineItem({ volumeId: 'other', title: '第9集：别处' })
  expect(resolveVolumeUnitRange(volume, items)).toEqual(range)
  expect(nextUnitNumber([aVolume({ id: 'other' }), volume], volume.id, [elsewhere, ...items], 'short-drama')).toBe(next)
})

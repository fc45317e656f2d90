import { createOutlineVolume } from '@shared/outline/volumes'
import { aChapter } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { chapterOptions } from './options'

test('the 尾声 of one volume is told from that of another', () => {
  const outlineVolumes = ['上部', '下部'].map((title) => createOutlineVolume({ id: title, title }))
  const chapters = ['上部', '下部', '下部'].map((volumeId, at) =>
    aChapter({ id: `c${at}`, volumeId, title: ['尾声', '尾声', ''][at] }),
  )
  const labels = chapterOptions(chapters, { chapters, outlineVolumes }).map(({ label }) => label)
  expect(labels).toEqual(['尾声（上部）', '尾声（下部）', '未命名章节'])
})

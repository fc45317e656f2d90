import { link, mkdir, readdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { drawSamplePicture } from '@local-cloud/images/sample-picture'
import { aPayload } from '@shared/testing/builders'
import { storedFile } from '../harness/assets'
import { withStudio } from '../harness/studio'
import { choosePanel, openPanel } from '../harness/workbench'
import type { Figure } from './table'
import { median, timed } from './timing'

const imageOf = (index: number) => `assets/projects/p1/props/prop-${index}/1.png`

/** Resolves when the page has been without a picture on its way for some frames. */
const PICTURES_SHOWN = `(async () => {
  const isBusy = () => !document.querySelector('article img') || document.querySelector('article [role=status]')
  for (let quiet = 0; quiet < 5; quiet = isBusy() ? 0 : quiet + 1) await new Promise(requestAnimationFrame)
})()`

async function openProps(count: number, picture: Buffer) {
  const indexes = Array.from({ length: count }, (_, index) => index)
  const propItems = indexes.map((index) => ({
    id: `prop-${index}`,
    name: `道具 ${index}`,
    propImages: [imageOf(index)],
  }))
  async function prepare(userDataDir: string) {
    const original = join(userDataDir, 'picture.png')
    await writeFile(original, picture)
    for (const file of indexes.map((index) => storedFile(userDataDir, imageOf(index)))) {
      await mkdir(dirname(file), { recursive: true })
      await link(original, file)
    }
  }
  return withStudio({ workspace: aPayload({ propItems }), prepare }, async (studio) => {
    const { page } = studio
    await openPanel(studio, '雾港来信', '道具图谱')
    await page.evaluate(PICTURES_SHOWN)
    // The cache is new, so the host has put every thumbnail into it that the page asked for.
    const { length: reads } = await readdir(storedFile(studio.userDataDir, 'asset-thumbnails-v1'))
    if (!reads) throw new Error('No read was counted')
    const times: number[] = []
    for (let round = 0; round < 5; round++) {
      await choosePanel(page, '作品概览')
      times.push(await timed(() => choosePanel(page, '道具图谱').then(() => page.evaluate(PICTURES_SHOWN))))
    }
    return { reads, time: median(times) }
  })
}

export async function measureProps(): Promise<Figure[]> {
  const picture = await drawSamplePicture({ width: 2048, height: 1152 }, 'prop')
  const [few, many] = [await openProps(50, picture), await openProps(500, picture)]
  return [
    {
      name: `Opening 500 props reads thumbnails (50 props: ${few.reads})`,
      value: many.reads,
      unit: 'reads',
      atMost: few.reads,
    },
    { name: '  opening them again', value: many.time, reference: few.time, against: 'for 50 props' },
  ]
}

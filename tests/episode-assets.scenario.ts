import { truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { storedMark } from '@shared/chapters/source-mark'
import type { ChapterAssetAssociationOverrides } from '@shared/images/types'
import { aCharacter, aParallelDocument, aPayload } from '@shared/testing/builders'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import { storedFile, storedImages, writePicture } from './harness/assets'
import { clickChapter, openChapter } from './harness/chapter-studio'
import { button, field, shown } from './harness/home'
import { aDrama, anEpisode } from './harness/review'

const [GREY, BLUE] = ['grey', 'blue'].map((name) => `assets/projects/p1/characters/lin/${name}.png`) as [string, string]

const segment = (number: number, scene: string) =>
  `<h2>视频编号 0${number}｜${scene}</h2><ul><li><p><strong>场景</strong>：${scene}</p></li>` +
  '<li><p><strong>人物</strong>：林晚</p></li></ul><p>总时长：15秒</p>' +
  '<h3>镜头01（0–15秒｜近景）</h3><ul><li><p>0–15秒｜林晚推门。</p></li></ul>'

function aStoryboard() {
  return aParallelDocument({
    id: 'storyboard',
    skillId: 'director-storyboard-short-drama',
    skillName: '自动分镜',
    title: '自动分镜',
    sourceChapterContentHash: storedMark('hash'),
    content: segment(1, '渡口仓库') + segment(3, '旧码头'),
  })
}

async function openAssets(studio: Studio) {
  await openChapter(studio, 'c1')
  await studio.page.getByRole('tab', { name: '资产', exact: true }).click()
  const panel = studio.page.getByRole('tabpanel', { name: '资产' })
  const linCard = panel.getByRole('article', { name: '林晚' })
  return { panel, linCard, linShows: (place: string) => linCard.getByText(`第 ${place} 张`).waitFor() }
}

function overridesOf(studio: Studio): ChapterAssetAssociationOverrides {
  const [row] = studio.query<{ json: string }>(
    "SELECT asset_association_overrides_json AS json FROM chapters WHERE id = 'c1'",
  )
  return JSON.parse(row?.json || '{}')
}

test('an episode shows what it needs, what is missing, and which picture stands for whom', async () => {
  const lin = aCharacter({ id: 'lin', characterImages: [GREY, BLUE] })
  const chapters = [anEpisode(1, '<strong>老赵</strong>：谁在那儿？', '△门外有风。', '老赵：出来。'), anEpisode(2)]
  const collections = { chapters, characters: [lin], chapterParallelDocuments: [aStoryboard()] }
  const studio = await openStudio({
    workspace: aPayload(collections, { projects: [aDrama()] }),
    prepare: async (folder) => {
      await writePicture(storedFile(folder, GREY), '#888')
      await writePicture(storedFile(folder, BLUE), '#00f')
    },
  })
  let { page } = studio
  let { panel, linCard, linShows } = await openAssets(studio)

  // A picture chosen for the second segment shows nowhere else.
  async function openSegment(name: string) {
    await panel.getByLabel('分镜段').click()
    await page.locator('.n-base-select-option', { hasText: name }).click()
  }
  await openSegment('旧码头')
  await linShows('1 / 2')
  await button(linCard, '下一张角色图片').click()
  await button(linCard, '设当前图为参考').click()
  await button(page, '保存').click()
  await shown(page, '已保存图片选择')
  await linShows('2 / 2')
  await openSegment('渡口仓库')
  await linShows('1 / 2')

  // An arrow is in the new picture at the place where it was drawn, and a label that nobody has confirmed too.
  await button(linCard, '预览林晚角色图').click()
  await button(page, '箭头').click()
  await page.locator('img:has(+ * > canvas)').evaluate((image: HTMLImageElement) => image.decode())
  const box = (await page.locator('canvas').boundingBox())!
  await page.mouse.move(box.x + 0.25 * box.width, box.y + 0.5 * box.height)
  await page.mouse.down()
  await page.mouse.move(box.x + 0.75 * box.width, box.y + 0.5 * box.height)
  await page.mouse.up()
  await button(page, '文字').click()
  await page.mouse.click(box.x + 0.1 * box.width, box.y + 0.9 * box.height)
  await field(page, '标注文字').fill('改这里')
  // A busy machine may not have told the size of the picture when the studio gives up. The marks stay for another try.
  const saved = page.getByText('标注图片已保存并切换到新的备用图')
  const isLate = page.getByText('无法读取站位图底图尺寸')
  for (let failures = 0; !(await saved.isVisible()); failures++) {
    await button(page, '保存为新图片').click()
    await saved.or(isLate.nth(failures)).first().waitFor()
  }
  await page.keyboard.press('Escape')
  const images = storedImages(studio, ASSET_KINDS.character, '林晚')
  expect(images.slice(0, 2)).toEqual([GREY, BLUE])
  const { data, info } = await sharp(storedFile(studio.userDataDir, images[2]!))
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true })
  const colorAt = (x: number, y: number) => {
    const start = 3 * (Math.round(y * info.height) * info.width + Math.round(x * info.width))
    return [...data.subarray(start, start + 3)]
  }
  expect([colorAt(0.5, 0.5), colorAt(0.2, 0.5), colorAt(0.5, 0.6)].map(([red = 0]) => red > 200)).toEqual([
    true,
    false,
    false,
  ])
  const isRed = (_: number, at: number) => colorAt(0.1 + at / 1000, 0.88)[0]! > 200
  expect(Array.from({ length: 100 }, isRed)).toContain(true)

  // Pictures of the episode's own: what is no picture or too large stays out.
  const files = ['参考.png', '动图.gif', '大图.jpg'].map((name) => join(studio.filesDir, name))
  await writePicture(files[0]!, '#0a0')
  await writeFile(files[1]!, 'GIF89a')
  await writeFile(files[2]!, '')
  await truncate(files[2]!, 31 * 1024 * 1024)
  await studio.chooseFiles(files, () => button(page, '上传临时素材').click())
  await shown(page, '已添加 1 张临时素材')
  await shown(page, '2 张图片未添加，仅支持 PNG、JPEG、WebP 且单张不超过 30 MB：动图.gif、大图.jpg')
  await panel.getByRole('article', { name: '参考.png' }).waitFor()

  await studio.quit()
  await studio.start()
  page = studio.page
  ;({ panel, linCard, linShows } = await openAssets(studio))
  await linShows('1 / 3')
  await openSegment('旧码头')
  await linShows('2 / 3')
  expect(overridesOf(studio)).toMatchObject({
    temporaryImages: [{ name: '参考.png' }],
    imageOverrides: [{ assetKey: 'character:lin', imagePath: BLUE, documentId: 'storyboard' }],
  })

  // The evidence of a segment is in the storyboard, which opens for it.
  const unnamed = panel.getByRole('list', { name: '本段' }).getByRole('listitem').filter({ hasText: '旧码头' })
  await button(unnamed, '定位证据').click()
  await page.locator('.storyboard-heading-focus', { hasText: '旧码头' }).waitFor()

  // Hidden by hand, and back.
  await button(linCard, '移除本集关联').click()
  await linCard.waitFor({ state: 'hidden' })
  await button(page, '管理本集资产').click()
  await page.getByText('自动识别，已隐藏').waitFor()
  await button(page, '恢复自动识别').click()
  await linCard.waitFor()

  // Whoever speaks without a record is listed once, and the way leads to the text and to the extraction.
  const missing = panel.getByRole('list', { name: '正文' }).getByRole('listitem').filter({ hasText: '老赵' })
  expect(await missing.count()).toBe(1)
  await button(missing, '定位证据').click()
  await expect.poll(() => page.evaluate(() => String(getSelection()))).toBe('老赵：谁在那儿？')
  await button(missing, '定向补漏').click()
  const dialog = page.getByRole('dialog', { name: '为本集补漏角色' })
  await expect.poll(() => dialog.getByRole('textbox', { name: '补漏名称' }).inputValue()).toBe('老赵')
  await button(dialog, '定位正文').click()
  await dialog.getByText('找到 2 处').waitFor()
  // The episode is read also where it never writes the name.
  await dialog.getByRole('textbox', { name: '补漏名称' }).fill('赵船工')
  await button(dialog, '定位正文').click()
  await dialog.getByText('找到 0 处，将阅读 1 / 1 集').waitFor()
  await button(dialog, '返回').click()
  await clickChapter(studio, '第2集：渡口')
  await missing.waitFor({ state: 'detached' })
  expect(studio.pageErrors).toEqual([])
})

// What the canvas gets of its project: its pictures, found by name or pinyin, and addresses for them.

import { utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { toldStyle } from '@shared/storyboard/present-style'
import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { chooseStyle, openRecord, storedFile, uploadImages, writePicture } from './harness/assets'
import { canvasPage, openCanvas } from './harness/canvas'
import { button, shown } from './harness/home'
import { aCheckedStoryboard } from './harness/storyboard'

const SCRIPT = '第1场 旧码头 夜 外\n林舟提着马灯，走下石阶。'
const FACE = 'assets/projects/p1/characters/lin/face.png'
const LAMP = 'assets/projects/p1/props/lamp/lamp.png'
const OTHER = 'assets/projects/p1/characters/zhao/face.png'

test('an episode brings its pictures to the canvas, which finds them by their initials', async () => {
  const content = SCRIPT.split('\n')
    .map((line) => `<p>${line}</p>`)
    .join('')
  const { workspaces } = aPayload({
    characters: [
      { id: 'lin', name: '林舟', characterImages: [FACE] },
      { id: 'zhao', name: '赵九', characterImages: [OTHER] },
    ],
    propItems: [{ id: 'lamp', name: '马灯', propImages: [LAMP] }],
    chapters: [aChapter({ title: '第1集：重逢', content })],
    chapterParallelDocuments: [aCheckedStoryboard(SCRIPT, 3, { chapterId: 'c1' })],
  })
  const studio = await openStudio({
    workspace: aPayload({}, { projects: [aProject({ projectKind: 'short-drama' })], workspaces }),
    async prepare(userDataDir) {
      for (const image of [FACE, LAMP, OTHER]) await writePicture(storedFile(userDataDir, image), 'teal')
    },
  })
  const { page } = studio
  await page.evaluate(`location.hash = '#/projects/p1/chapters/c1'`)
  await button(page, '本集制作').press('Enter')
  await shown(page, '砚舟画布 已打开；画布项目和工作流由本机保存')
  await button(page, '注入画布').press('Enter')
  await shown(page, '已注入并保存 3 个视频节点，带入 2 个本集资产')

  const canvas = await canvasPage(studio)
  await canvas.getByRole('searchbox', { name: '搜索素材' }).fill('lz')
  const entries = canvas.locator('.media .entry')
  await expect.poll(() => entries.allInnerTexts()).toEqual(['林舟'])
  const width = () => entries.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(width).toBeGreaterThan(0)

  // A newer picture of somebody stands beside his former ones.
  await page.evaluate(`location.hash = '#/projects/p1/workbench/characters'`)
  await openRecord(page, '林舟')
  await uploadImages(studio, [await writePicture(join(studio.filesDir, 'new.png'), 'navy')])
  await canvas.getByRole('searchbox', { name: '搜索素材' }).fill('')
  await expect
    .poll(async () => {
      await canvas.evaluate(`dispatchEvent(new Event('focus'))`)
      return entries.allInnerTexts()
    })
    .toEqual(['林舟', '林舟', '马灯', '赵九'])

  // The models that the canvas offers are those of the cloud.
  await canvas.getByRole('button', { name: '添加图片' }).click()
  await canvas
    .getByText(/^本地云 · .*（示例）/)
    .first()
    .waitFor({ state: 'attached' })
})

test('once the style has changed, a clip says before it is paid for whose picture is of the former one', async () => {
  const visualStyleProfile = createBuiltInVisualStyleProfile('female-3d')
  const visualStyle = toldStyle(visualStyleProfile)
  const storyboard = aCheckedStoryboard(SCRIPT, 2, { chapterId: 'c1', visualStyle, ...sourceFieldsOf(SCRIPT) })
  const content = storyboard.content
    .replace('</h1>', `$&<h2>视觉与连续性锁定</h2><p>画风：${visualStyle}</p>`)
    .replaceAll('林晚', '林晚和顾言')
  // Its file is newer than any style, but was drawn from an old face.
  const look = { id: 'cloak', name: '蓑衣', images: [OTHER], drawnFrom: FACE }
  const studio = await openStudio({
    workspace: aPayload(
      {
        characters: [
          { id: 'lin', name: '林晚', characterImages: [FACE] },
          { id: 'gu', name: '顾言', characterImages: [OTHER], appearanceVariants: [look] },
        ],
        chapters: [aChapter({ title: '第1集：重逢', content: `<p>${SCRIPT}</p>` })],
        chapterParallelDocuments: [{ ...storyboard, content }],
        visualStyleProfile,
      },
      { projects: [aProject({ projectKind: 'short-drama' })] },
    ),
    async prepare(userDataDir) {
      await utimes(await writePicture(storedFile(userDataDir, FACE), 'teal'), 0, 0)
      await utimes(await writePicture(storedFile(userDataDir, OTHER), 'teal'), 2 ** 32, 2 ** 32)
    },
  })
  const canvas = await openCanvas(studio)
  await button(studio.page, '注入画布').press('Enter')
  await canvas.getByText('视频 2 · 第2扇门').first().click()
  const prompt = canvas.getByRole('textbox', { name: '提示词' })
  await expect.poll(() => prompt.inputValue()).toContain('女频3D')
  const notice = canvas.getByText('“林晚”“顾言”的图片是照换画风之前的样子画的')
  expect(await notice.count()).toBe(0)

  await studio.page.evaluate(`location.hash = '#/projects/p1/workbench/props'`)
  await chooseStyle(studio, '生活质感仿真人')
  await expect
    .poll(async () => {
      // As soon as the page has saved it.
      await canvas.evaluate(`dispatchEvent(new Event('focus'))`)
      return notice.count()
    })
    .toBe(1)
  expect(await prompt.inputValue()).not.toContain('女频3D')
})

// What the canvas gets of its project: its pictures, found by name or pinyin, and addresses for them.

import { aChapter, aPayload, aProject } from '@shared/testing/builders'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import { storedFile, writePicture } from './harness/assets'
import { canvasPage } from './harness/canvas'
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

  // The models that the canvas offers are those of the cloud.
  await canvas.getByRole('button', { name: '添加图片' }).click()
  await canvas
    .getByText(/^本地云 · .*（示例）/)
    .first()
    .waitFor({ state: 'attached' })
})

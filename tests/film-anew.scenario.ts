// A comic drama in 2D, filmed on the author's own account: what is corrected there is filmed as before.
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { sourceFieldsOf } from '@shared/chapters/source-mark'
import { normalizeStoryboardOptions } from '@shared/storyboard/options'
import { toldStyle } from '@shared/storyboard/present-style'
import { AUTO_STORYBOARD_SKILL_ID } from '@shared/storyboard/split-profiles'
import { aChapter, aParallelDocument, aPayload, aProject } from '@shared/testing/builders'
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { createCustomVisualStyleProfile } from '@shared/visual-style/custom-profile'
import { normalizeReference } from '@shared/visual-style/references'
import { expect, onTestFinished, test } from 'vitest'
import { openStudio } from './harness'
import { IMAGE_LINE_ON, openRecord, storedFile, writePicture } from './harness/assets'
import { openCanvas } from './harness/canvas'
import { manuscript, readyToWrite, untilSaved } from './harness/chapter-studio'
import { button, shown } from './harness/home'
import { startJimengService } from './harness/jimeng-service'
import { openPanel, shows } from './harness/workbench'

const SCRIPT = ['1-1 仓库 夜 内', '林晚：谁在里面？', '周屿：不卖。']
const STYLE_PICTURE = 'assets/projects/p1/visual-style/r1/source.png'
const INK = '二维国风漫画，墨线勾边，平涂设色'

function drawnStyle() {
  const custom = createCustomVisualStyleProfile(createBuiltInVisualStyleProfile('guoman-semi-real'))
  const { scene, character } = custom
  const texts = { sharedPrompt: `${INK}。`, negativePrompt: '水印', propPrompt: INK }
  return {
    ...custom,
    ...texts,
    scene: { ...scene, prompt: INK },
    character: { ...character, prompt: INK, skin: INK, hair: INK, costume: INK },
    references: [normalizeReference({ id: 'r1', sourcePath: STYLE_PICTURE, role: 'shared' })!],
  }
}

test('a 2D drama stays 2D, and a corrected clip is made anew on the account that has made it', async () => {
  const service = await startJimengService()
  onTestFinished(service.close)
  const segments = ['林晚说：“谁在里面？”', '周屿说：“不卖。”']
  const style = drawnStyle()
  const clips = segments.map((text, at) => `<h2>视频编号 0${at + 1}｜仓库</h2><p>总时长：5秒</p><p>${text}</p>`)
  const storyboard = aParallelDocument({
    skillId: AUTO_STORYBOARD_SKILL_ID,
    title: '自动分镜',
    storyboardOptions: normalizeStoryboardOptions({}),
    // In the words of the model that has written it, for the style of then.
    content: `<h2>视觉与连续性锁定</h2><ul><li><p>载体：黑白胶片质感</p></li></ul>${clips.join('')}`,
    visualStyle: '真人电影（真人实拍）',
    ...sourceFieldsOf(SCRIPT.join('\n')),
  })
  const studio = await openStudio({
    workspace: aPayload(
      {
        chapters: [aChapter({ title: '第1集：夜航', content: SCRIPT.map((line) => `<p>${line}</p>`).join('') })],
        chapterParallelDocuments: [storyboard],
        characters: [{ id: 'lin', name: '林晚', appearanceDescription: '二十岁的女子，身穿青色长衫，黑发束在脑后。' }],
        sceneFamilies: [{ id: 'f', name: '南港' }],
        sceneLocations: [{ id: 'pier', name: '码头', familyId: 'f', description: '渡口', visualDescription: '木栈桥' }],
        visualStyleProfile: style,
      },
      { ...IMAGE_LINE_ON, projects: [aProject({ projectKind: 'short-drama' })] },
    ),
    env: service.env,
    prepare: (folder) => writePicture(storedFile(folder, STYLE_PICTURE), 'teal'),
  })
  const { page, cloud } = studio
  await page.setViewportSize({ width: 1440, height: 900 })
  const pictures = () =>
    cloud
      .requestsTo(({ path }) => path.startsWith(IMAGE_GATEWAY_PATH) && /(?:generate|edit)$/.test(path))
      .map(({ form, body }) => String(form.get('prompt') ?? body.prompt))
  for (const [panel, family, name, order] of [
    ['场景图谱', '南港', '码头', '生成场景图'],
    ['角色图鉴', '', '林晚', '生成基础候选'],
  ] as const) {
    const before = pictures().length
    await openPanel(studio, '雾港来信', panel)
    if (family) await openRecord(page, family)
    await openRecord(page, name)
    if (!family) await page.getByRole('tab', { name: '外型', exact: true }).click()
    await button(page, order).click()
    await expect.poll(() => pictures().length).toBe(before + 1)
    const prompt = pictures().at(-1)!
    expect(prompt).toContain('二维')
    // The sheet of a character names what it does not decide.
    expect(prompt.replace(/没有3D渲染|不指定真人、摄影、3D|真人、3D或2D/g, '')).not.toMatch(/3D|CG/)
    await studio.reload()
  }

  const canvas = await openCanvas(studio)
  await button(page, '注入画布').press('Enter')
  await shows(page, '已注入并保存 2 个视频节点')
  const model = canvas.getByRole('combobox', { name: '模型' })
  const quality = canvas.getByLabel('清晰度')
  const generate = canvas.getByRole('button', { name: '生成', exact: true })
  await canvas.getByText('视频 2 · 仓库').first().click()
  await model.selectOption('即梦本地…')
  await canvas.getByLabel('SessionID', { exact: true }).fill(service.sessionId)
  await canvas.getByRole('button', { name: '保存并检测' }).click()
  await shown(canvas, '已验证')
  await canvas.getByRole('button', { name: '关闭' }).click()
  const chosen = () => model.locator('option:checked').textContent()
  await expect.poll(chosen).toMatch(/^即梦本地 · /)
  const [ownModel, lowest] = [await chosen(), await quality.locator('option').last().textContent()]
  await quality.selectOption(lowest)
  await generate.click()
  await canvas.locator('.panel video').waitFor()

  // The same word in the script and in its storyboard.
  for (const [text, ending] of [
    [/^第1集/, '不卖。'],
    [/^自动分镜/, '不卖。”'],
  ] as const) {
    await page.getByRole('treeitem', { name: text }).click()
    await readyToWrite(studio)
    await manuscript(studio).press('Control+End')
    for (const _ of ending) await page.keyboard.press('Backspace')
    await page.keyboard.insertText(ending.replace('不卖', '给多少都不卖'))
    await untilSaved(studio)
  }
  await shows(page, '画风换过。这份分镜里写的是原来的，画布上的卡片会自动按现在的画风。')
  await canvas.evaluate(`dispatchEvent(new Event('focus'))`)
  const remade = canvas.locator('[data-card]').filter({ hasText: '给多少都不卖' })
  await remade.locator('.open').click()
  const prompt = canvas.getByRole('textbox', { name: '提示词' })
  await expect.poll(() => prompt.inputValue()).toContain('给多少都不卖')
  expect(await canvas.getByText('本集正文在这份分镜之后改过').count()).toBe(0)
  expect([await chosen(), await quality.inputValue()]).toEqual([ownModel, lowest])
  await generate.click()
  await expect.poll(() => service.submissions.map(({ kind }) => kind)).toEqual(['video', 'video'])
  const filmed = service.submissions.map(({ draft }) => JSON.stringify(draft))
  expect(filmed[1]).toContain('给多少都不卖')
  for (const order of filmed) {
    expect(order).toContain(`载体：${toldStyle(style)}`)
    expect(order).not.toContain('胶片')
  }
  expect(cloud.requestsTo(({ path }) => /dreamina/.test(path))).toEqual([])
})

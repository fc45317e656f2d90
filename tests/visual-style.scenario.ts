import { readdirSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { aPicture, ONE_OF_EACH } from '@main/assets/testing'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { IMAGE_CONTENT_REVIEW_RULE } from '@shared/visual-style/content-review'
import type { VisualStyleProfile } from '@shared/visual-style/types'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { sampleAssetAnswer } from '../local-cloud/writing/sample-assets'
import { openStudio, type Studio } from './harness'
import { answerQuestion, chooseStyle } from './harness/assets'
import { button, field, shown } from './harness/home'
import { card, openPanel, save, shows } from './harness/workbench'

const openProps = (studio: Studio, title = '雾港来信') => openPanel(studio, title, '道具图谱')
const orders = (studio: Studio, kind: string) => studio.cloud.requestsTo(`${IMAGE_GATEWAY_PATH}/${kind}`)

async function storedProfile(studio: Studio, projectId = 'p1'): Promise<VisualStyleProfile | null | undefined> {
  const answer = await studio.call('loadWorkspaceWithBodies', undefined)
  return answer.success ? answer.payload.workspaces[projectId]?.visualStyleProfile : undefined
}

test('a custom style is cropped, analysed and drawn from; a preset then asks, and keeps its references, switched off', async () => {
  const library = aPayload(ONE_OF_EACH)
  const studio = await openStudio({
    workspace: {
      ...library,
      projects: [...library.projects, aProject({ id: 'p2', title: '另一本' })],
      workspaces: { ...library.workspaces, p2: aWorkspace() },
    },
  })
  const { page, cloud } = studio
  const [broken, picture] = ['broken.png', 'picture.png'].map((name) => join(studio.userDataDir, name)) as [
    string,
    string,
  ]
  await writeFile(broken, 'no picture')
  await writeFile(picture, await aPicture('teal', 1000, 800))

  await openProps(studio)
  await button(page, '启用云端作图专线').click()
  await chooseStyle(studio, '自定义视觉风格')
  await button(page, '分析参考图').click()
  await shown(page, '请先上传并启用至少一张参考图')
  await studio.chooseFiles([broken, picture], () => button(page, '上传参考图').click())
  await shown(page, '图片尺寸读取失败')
  for (const [side, percent] of Object.entries({ 左: '10', 上: '5', 右: '20', 下: '15' }))
    await field(page, `${side}边距`).fill(percent)
  await page.getByText('人物、场景与道具共享').click()
  await save(page, '保存参考图')

  cloud.queueReply('*', ({ prompt }) => ({
    json: { ...JSON.parse(sampleAssetAnswer('', prompt)!), renderMode: 'live-action' },
  }))
  await field(page, '一句话风格约束').fill('三维动画风格')
  await button(page, '分析参考图').click()
  await save(page, '暂不保存')
  await studio.reload()
  await openProps(studio)
  await button(page, '风格设置').click()
  await button(page, '高级档案').click()
  await field(page, '道具风格').fill('器物永远逆光')
  await save(page)
  await button(page, '查看未保存的分析').click()
  await button(page, '保存视觉圣经').click()
  await answerQuestion(page, '保留我写的')
  await shows(page, '分析生成的视觉圣经')

  // The palette arrives although its page was reloaded, and another book is open.
  const release = cloud.images.hold()
  await button(page, '生成色卡资产图').click()
  await expect.poll(() => cloud.images.billed).toBe(1)
  await studio.reload()
  await openProps(studio, '另一本')
  release()
  await expect.poll(async () => (await storedProfile(studio))?.projectPalette?.imagePath).toBeTruthy()
  await studio.restart()

  const profile = (await storedProfile(studio))!
  const cleanFile = join(studio.userDataDir, 'data', profile.references[0]!.cleanPath)
  expect(profile).toMatchObject({
    renderMode: 'stylized-3d',
    styleConstraint: '三维动画风格',
    propPrompt: '器物永远逆光',
    references: [{ role: 'shared', enabled: true, crop: { x: 100, y: 40, width: 700, height: 640 } }],
    projectPalette: { enabled: false, imagePath: expect.stringContaining('p1/visual-style/project-palette/') },
  })
  expect(await sharp(cleanFile).metadata()).toMatchObject({ width: 700, height: 640 })
  expect(await storedProfile(studio, 'p2')).toBeFalsy()

  await openProps(studio)
  await button(studio.page, '风格设置').click()
  await field(studio.page, '道具统一前缀').fill('器物都带一圈云纹')
  await studio.page.getByText('审查开启').click()
  await card(studio.page, '铜铃').getByRole('button', { name: '铜铃', exact: true }).click()
  await button(studio.page, '生成道具图').click()
  await shown(studio.page, '道具图片已生成')
  await save(studio.page, '取消')
  const [order] = [...orders(studio, 'edit'), ...orders(studio, 'generate').reverse()]
  const prompt = order?.form.get('prompt') ?? order?.body.prompt
  for (const text of [
    profile.sharedPrompt,
    profile.propPrompt,
    '已提供 1 张',
    '器物都带一圈云纹',
    IMAGE_CONTENT_REVIEW_RULE,
  ]) {
    expect(prompt).toContain(text)
  }

  await chooseStyle(studio, '国漫')
  await shows(studio.page, `“${profile.name}”的视觉圣经将被预设替换，写过的文字不能恢复；参考图和项目色卡会保留但停用`)
  await save(studio.page, '取消')
  expect(await storedProfile(studio)).toEqual(profile)
  await chooseStyle(studio, '国漫')
  await save(studio.page, '替换')
  await shows(studio.page, '；原参考图已保留但停用，请按新题材重新选择')
  expect(await studio.page.getByRole('checkbox', { name: '启用', exact: true }).isChecked()).toBe(false)
  await expect
    .poll(async () => (await storedProfile(studio))?.projectPalette)
    .toEqual({ ...profile.projectPalette, enabled: false })
  await button(studio.page, '删除参考图').click()
  await button(studio.page, '删除').last().click()
  await shown(studio.page, '参考图已删除')
  expect(readdirSync(dirname(cleanFile))).toEqual([])

  await chooseStyle(studio, '生活质感仿真人')
  await button(studio.page, '高级档案').click()
  await field(studio.page, '共享视觉风格').fill('雾港的灰蓝色，胶片颗粒。')
  // The form shows what another medium brings, beside what its author has written.
  const texts = () => Promise.all(['共享视觉风格', '道具风格'].map((label) => field(studio.page, label).inputValue()))
  const [shared, filmed] = await texts()
  for (const [medium, isAnimated] of [
    ['动画', true],
    ['真人实拍', false],
  ] as const) {
    await studio.page.getByRole('group', { name: '媒介' }).locator('.n-select').click()
    await studio.page.locator('.n-base-select-option').getByText(medium, { exact: true }).click()
    const [own, prop] = await texts()
    expect([own, prop === filmed]).toEqual([shared, !isAnimated])
  }
  await save(studio.page)
  await chooseStyle(studio, '精致柔润')
  await shows(studio.page, '写过的文字不能恢复')
  await save(studio.page, '取消')
  await chooseStyle(studio, '旧版三前缀')
  await shows(
    studio.page,
    '将恢复旧版三前缀生成方式；已有图片和本地参考图文件不会删除。“生活质感仿真人（自定义）”的视觉圣经、项目色卡会一并丢失',
  )
  await save(studio.page, '取消')
  await expect.poll(() => storedProfile(studio)).toMatchObject({ sharedPrompt: '雾港的灰蓝色，胶片颗粒。' })
})

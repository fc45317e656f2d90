import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { aliasesInTags } from '@shared/characters/aliases'
import type { CharacterRecord } from '@shared/characters/types'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { DEFAULT_CHARACTER_CANVAS_STYLE_IDS, findCanvasImageStyle } from '@shared/visual-style/canvas-styles'
import { CHARACTER_ASSET_SHEET_PROMPT } from '@shared/visual-style/character-prompts'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio, type Studio } from './harness'
import {
  answerQuestion,
  closeDialog,
  IMAGE_LINE_ON,
  imageTiles,
  openRecord,
  SILENT_MP3,
  storedFile,
  writePicture,
} from './harness/assets'
import { button, field, shown } from './harness/home'
import { card, choosePanel, discard, openPanel, save, shows } from './harness/workbench'

const CHARACTER = ASSET_KINDS.character
const APPEARANCE = '五十岁的船工，方脸短须，肩背宽厚，穿靛蓝短褂和黑布鞋，腰间别一杆旱烟。'

const openCharacters = (studio: Studio) => openPanel(studio, '雾港来信', '角色图鉴')
const showTab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click()
const variantCard = (page: Page, name: string) => page.getByRole('region', { name: `形象：${name}`, exact: true })
const orders = (studio: Studio, action: string) => studio.cloud.requestsTo(`${IMAGE_GATEWAY_PATH}/${action}`)
const lines = (text: unknown) => String(text).split('\n').filter(Boolean)

async function stored(studio: Studio, name: string): Promise<CharacterRecord> {
  const answer = await studio.call('loadWorkspaceWithBodies', undefined)
  if (!answer.success) throw new Error(answer.error)
  return answer.payload.workspaces.p1!.characters.find((character) => character.name === name)!
}

const variantImages = async (studio: Studio) =>
  (await stored(studio, '林晚')).appearanceVariants.map(({ images }) => images)

test('a new character gets a face, and its states are made from it while another one is open', async () => {
  const other = aCharacter({ id: 'zhou', name: '周叔', description: '渡口的船工', appearanceDescription: APPEARANCE })
  const studio = await openStudio({ workspace: aPayload({ characters: [other] }, IMAGE_LINE_ON) })
  let { page } = studio
  await openCharacters(studio)
  await button(page, '新增角色').click()
  await field(page, '角色名称').fill('林晚')
  await field(page, '角色简介').fill('雾港邮局的年轻女信使')
  await field(page, '别名').fill('晚儿、林信使')
  // A title that no chapter has, left without Enter.
  await page.getByRole('group', { name: '出现章节' }).locator('.n-base-selection').click()
  await page.keyboard.type('前传')
  await button(page, '生成基础候选').dblclick()
  await shown(page, '已先创建角色草稿，图片生成完成后会直接写回这里')
  await shown(page, '首次出场三视图候选已生成；选定封面后请显式确认为基础形象')
  await showTab(page, '外型')
  const appearance = await field(page, '基础外型描述').inputValue()
  const style = findCanvasImageStyle(DEFAULT_CHARACTER_CANVAS_STYLE_IDS['stylized-3d'])?.prompt
  expect(appearance).toContain('示例')
  expect(lines(orders(studio, 'generate')[0]?.body.prompt)).toEqual(
    [appearance, style, CHARACTER_ASSET_SHEET_PROMPT].flatMap(lines),
  )
  await save(page)

  await studio.restart()
  page = studio.page
  const {
    characterImages: [base = ''],
    assetCode,
    chapterTitles,
    tags,
  } = await stored(studio, '林晚')
  expect([base, assetCode, chapterTitles, aliasesInTags(tags)]).toEqual([
    expect.stringMatching(/\/character-task-.+\.png$/),
    'CHAR-02',
    ['前传'],
    ['晚儿', '林信使'],
  ])
  await openCharacters(studio)
  await openRecord(page, '林晚')
  await imageTiles(page, CHARACTER).getByText('当前封面候选').waitFor()
  await button(page, '确定当前封面为基础形象').click()
  await showTab(page, '形象版本')
  for (const name of ['冬装', '受伤']) {
    await button(page, '添加形象版本').click()
    await field(page, '形象名称').last().fill(name)
  }
  const release = studio.cloud.images.hold()
  await button(page, '生成所有还没有图片的形象').click()
  await save(page, '取消')
  await openRecord(page, '周叔')
  await field(page, '角色定位').fill('还没保存的改动')
  release()
  await shown(page, '已生成全部 2 个未生成状态')
  expect([await field(page, '角色定位').inputValue(), await imageTiles(page, CHARACTER).count()]).toEqual([
    '还没保存的改动',
    0,
  ])
  expect(await stored(studio, '周叔')).toMatchObject({ role: other.role, appearanceVariants: [] })

  const baseBytes = await readFile(storedFile(studio.userDataDir, base))
  for (const [index, { form }] of orders(studio, 'upscale').entries()) {
    const [picture, ...more] = [...form.values()].filter((part) => part instanceof Blob)
    expect([baseBytes.equals(Buffer.from(await picture!.arrayBuffer())), more]).toEqual([true, []])
    expect(form.get('prompt')).toContain(`目标状态：${['冬装', '受伤'][index]}`)
  }
  const [, winter = '', wounded = ''] = (await stored(studio, '林晚')).characterImages
  await expect.poll(() => variantImages(studio)).toEqual([[base], [winter], [wounded]])

  await discard(page)
  await openRecord(page, '林晚')
  await showTab(page, '形象版本')
  await button(page, '生成所有还没有图片的形象').click()
  await answerQuestion(page, '重新生成 2 个状态')
  await shown(page, '已重新生成全部 2 个状态')
  const [, , , laterWinter = '', laterWounded = ''] = (await stored(studio, '林晚')).characterImages
  await expect.poll(() => variantImages(studio)).toEqual([[base], [laterWinter, winter], [laterWounded, wounded]])

  // A look that has served as the base keeps what it is when the everyday face is confirmed.
  await variantCard(page, '受伤').getByRole('button', { name: '设为基础版本' }).click()
  await variantCard(page, '受伤').getByText('已确认基础').waitFor()
  await button(page, '确定当前封面为基础形象').click()
  await variantCard(page, '基础形象').getByText('已确认基础').waitFor()

  await variantCard(page, '冬装').getByRole('button', { name: '删除形象版本图片' }).first().click()
  await shows(page, '这张图片正被 冬装 使用，删除后会同时移除这些版本中的引用。')
  await answerQuestion(page, '删除')
  await shown(page, '已删除角色图片')
  await save(page)
  expect(studio.pageErrors).toEqual([])

  await studio.restart()
  expect((await stored(studio, '林晚')).characterImages).toEqual([base, winter, wounded, laterWounded])
  expect(await variantImages(studio)).toEqual([[base], [winter], [laterWounded, wounded]])
  const isLeft = () => existsSync(storedFile(studio.userDataDir, laterWinter))
  expect(isLeft()).toBe(true)
  expect(await studio.call('cleanupStorage', { kind: 'deleted-pictures' })).toMatchObject({
    result: { removedFiles: 1, warnings: [] },
  })
  expect(isLeft()).toBe(false)
})

test('voices outlive a crash, and a refused picture shows why', async () => {
  const images = ['a', 'b', 'c'].map((name) => `assets/projects/p1/characters/lin/${name}.png`)
  const studio = await openStudio({
    workspace: aPayload({
      characters: [
        aCharacter({ id: 'lin', name: '林晚', description: '信使', firstSeenTitle: '夜渡', characterImages: images }),
      ],
      chapters: [aChapter({ title: '夜渡口', content: '<p>江上起雾了。</p><p>林晚：“这么晚还过江？”</p>' })],
    }),
    prepare: (folder) => Promise.all(images.map((image) => writePicture(storedFile(folder, image), '#789'))),
  })
  async function upload(name: string, content: Buffer | string) {
    await writeFile(join(studio.filesDir, name), content)
    await studio.chooseFiles([join(studio.filesDir, name)], () => button(studio.page, '上传音频').click())
  }
  async function openVoices() {
    await openRecord(studio.page, '林晚')
    await showTab(studio.page, '声音')
  }

  let { page } = studio
  await openCharacters(studio)
  await openVoices()
  const sample = page.getByRole('textbox', { name: '试音台词' })
  await expect.poll(() => sample.inputValue()).toBe('这么晚还过江？')
  await upload('台词.mp3', '这只是一份改了名字的文本')
  await shown(page, '角色声音文件头无效，仅允许 WAV、MP3、OGG、M4A 或 AAC')
  await upload('林晚.mp3', SILENT_MP3)
  await shown(page, '音频已上传并绑定为该角色声音')
  await sample.fill('信我一定送到')
  await button(page, '生成声音候选').click()
  await shown(page, '新声音已加入候选，右键候选可设为角色声音')

  await studio.killHost()
  await studio.start()
  page = studio.page
  await openCharacters(studio)
  studio.cloud.queueAssetVerdict(
    { status: 'ACTIVE' },
    { status: 'FAILED', errorMessage: '疑似真人' },
    { status: 'ACTIVE' },
  )
  await button(page, '一键校验').click()
  await shown(page, '角色图片校验完成：通过 2/3，失败 1 张：疑似真人')
  await card(page, '林晚').getByText('1 张未过校验').waitFor()
  await openVoices()
  await imageTiles(page, CHARACTER).nth(1).getByRole('img', { name: '疑似真人' }).waitFor()
  await page.getByRole('group', { name: '角色声音' }).getByText('林晚.mp3').waitFor()
  await button(page, '信我一定送到。').click()
  const playable = () =>
    page.locator('audio').evaluateAll((all: HTMLAudioElement[]) => all.map(({ duration }) => duration > 1))
  await expect.poll(playable).toEqual([true, true])

  await button(page, '信我一定送到。').click({ button: 'right' })
  await shown(page, '已设为该角色的声音')
  await button(page, '删除角色声音').click()
  await answerQuestion(page, '删除')
  await save(page)
  expect(await stored(studio, '林晚')).toMatchObject({
    voiceReference: null,
    voiceReferenceHistory: [{ source: 'uploaded' }],
  })
  expect(studio.pageErrors).toEqual([])
})

test('a batch writes what is missing in the chosen style; the AI and the templates help with the form', async () => {
  const portrait = 'assets/projects/p1/characters/zhao/a.png'
  const characters = [
    aCharacter({ id: 'lin', name: '林晚', description: '年轻的女信使', sortOrder: 0 }),
    aCharacter({ id: 'zhou', name: '周叔', description: '船工', appearanceDescription: APPEARANCE, sortOrder: 1 }),
    aCharacter({ id: 'crew', name: '码头脚夫', description: '扛包的人', assetKind: 'crowd', sortOrder: 2 }),
    aCharacter({ id: 'zhao', name: '老赵', description: '更夫', characterImages: [portrait], sortOrder: 3 }),
  ]
  const studio = await openStudio({
    workspace: aPayload({ characters }, IMAGE_LINE_ON),
    prepare: (folder) => writePicture(storedFile(folder, portrait), '#789'),
  })
  const { page } = studio
  const style = findCanvasImageStyle('style-525')!
  await openPanel(studio, '雾港来信', '作品概览')
  await page.getByRole('button', { name: '角色数量' }).click()
  await button(page, '风格设置').click()
  await button(page, '选择风格').click()
  await page.getByRole('dialog').getByText(style.name, { exact: true }).click()
  await shows(page, `角色图片风格已切换为“${style.name}”`)
  const widthOfPreview = () =>
    page.getByRole('img', { name: style.name }).evaluate((image: HTMLImageElement) => image.naturalWidth)
  await expect.poll(widthOfPreview).toBeGreaterThan(0)
  await button(page, '风格设置').click()
  await button(page, '批量生成').click()
  await save(page, '开始生成')
  await shown(page, '角色外型与图片已批量补齐')
  const prompts = orders(studio, 'generate').map(({ body }) => String(body.prompt))
  expect(prompts.map((prompt) => prompt.includes(style.prompt))).toEqual([true, true, true])
  expect(prompts.filter((prompt) => prompt.startsWith(APPEARANCE))).toHaveLength(1)
  for (const { name } of characters) await card(page, name).getByText('图片 1').waitFor()
  await expect.poll(async () => (await stored(studio, '老赵')).appearanceDescription).toContain('示例')

  await openRecord(page, '周叔')
  await button(page, 'AI 补充').click()
  await button(page, '全部采纳').click()
  await page.getByRole('dialog', { name: 'AI 补充建议' }).waitFor({ state: 'hidden' })
  expect(await field(page, '角色简介').inputValue()).toContain('示例')
  await field(page, '角色名称').fill('周叔')
  await showTab(page, '外型')
  await field(page, '基础外型描述').fill('')
  await field(page, '本次生成要求').fill('眉尾有一道旧疤')
  await button(page, 'AI 生成外型').click()
  await shown(page, '外型描述已生成并保存')
  await field(page, '基础外型描述').fill('一个老船工')
  await page.getByRole('checkbox', { name: '纯净模式' }).click()
  await button(page, '生成基础候选').click()
  await shown(page, '角色图片候选已生成；选定封面后请显式确认为基础形象')
  expect(orders(studio, 'generate').at(-1)?.body.prompt).toBe('一个老船工')
  await discard(page)
  await expect.poll(async () => (await stored(studio, '周叔')).appearanceDescription).toContain('示例')
  expect((await stored(studio, '周叔')).tags).not.toEqual([])

  await openRecord(page, '周叔')
  await page.getByText('制作资料').click()
  await page.getByRole('group', { name: '画面形态' }).locator('.n-base-selection').click()
  await page.locator('.n-base-select-option').getByText('动物', { exact: true }).click()
  await save(page)
  await expect.poll(async () => (await stored(studio, '周叔')).tags).toContainEqual({ label: '角色形态:animal' })

  await button(page, '导出图片与声音').click()
  await studio.choosePath(studio.filesDir)
  await shows(page, '已导出 5 张角色图片和 0 个角色声音到：')
  await button(page, '删除…').click()
  await page.getByText('清空全部描述', { exact: true }).click()
  await answerQuestion(page, '确认清空 4 个角色的描述')
  await expect
    .poll(() => stored(studio, '周叔'))
    .toMatchObject({ appearanceDescription: '', characterImages: { length: 2 } })

  await button(page, '角色模板').click()
  await page.getByRole('tab', { name: '主角' }).press('ArrowLeft')
  await field(page, '查找模板').fill('仙侠 狐狸')
  await button(page, '查看三尾灵狐下一张').click()
  expect(await page.getByRole('dialog').getByRole('article').count()).toBe(1)
  await button(page, '下载三尾灵狐图片').click()
  expect(await studio.choosePath(join(studio.filesDir, '灵狐.webp'))).toMatch(/三尾灵狐-2\.webp$/)
  await shown(page, '图片已保存')
  await closeDialog(page, '角色模板')

  await choosePanel(page, '作品概览')
  await page.getByPlaceholder('筛选，回车搜全书').fill('扛包')
  await page.keyboard.press('Enter')
  await page.getByText('点击跳转到对应内容').click()
  await card(page, '码头脚夫').waitFor()
  expect(studio.pageErrors).toEqual([])
})

test('what was drawn anew becomes the cover by one click, also after a reload', async () => {
  const old = 'assets/projects/p1/characters/lin/old.png'
  const lin = aCharacter({ id: 'lin', name: '林晚', appearanceDescription: APPEARANCE, characterImages: [old] })
  const studio = await openStudio({
    workspace: aPayload({ characters: [lin] }, IMAGE_LINE_ON),
    prepare: (folder) => writePicture(storedFile(folder, old), '#789'),
  })
  const { page } = studio
  await openCharacters(studio)
  await button(page, '批量生成').click()
  await page.getByText('为全部角色各生成一张').click()
  await button(page, '开始生成').click()
  await button(page, '全部设为封面').waitFor()
  // Not below the notice, which stands until it is answered.
  await page.getByRole('button', { name: /^AI 任务/ }).click()
  await page.reload()
  await button(page, '全部设为封面').click()
  await shown(page, '新图片已全部设为封面，旧图保留在后面')
  expect((await stored(studio, '林晚')).characterImages).toEqual([expect.any(String), old])
})

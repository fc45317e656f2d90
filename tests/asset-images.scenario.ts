import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { IMAGE_GATEWAY_PATH } from '@main/cloud/images/types'
import { ASSET_KINDS, type AssetKind } from '@shared/assets/kinds'
import { aPayload } from '@shared/testing/builders'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { openStudio } from './harness'
import {
  answerQuestion,
  closeDialog,
  IMAGE_LINE_ON,
  imageTiles,
  openRecord,
  storedFile,
  storedImages,
  uploadImages,
  writePicture,
} from './harness/assets'
import { button, field, shown } from './harness/home'
import { openPanel, save } from './harness/workbench'

// `group` names the card that leads to the record, where there is one.
const PANELS: { kind: AssetKind; panel: string; retouched: string; notImage: string; group?: string }[] = [
  {
    kind: ASSET_KINDS.character,
    panel: '角色图鉴',
    retouched: '角色图片已按意见修改并保存',
    notImage: '请选择图片文件',
  },
  {
    kind: ASSET_KINDS.scene,
    panel: '场景图谱',
    retouched: '图片已按意见修改并保存',
    notImage: '请选择或拖入图片文件',
    group: '铜铃',
  },
  { kind: ASSET_KINDS.prop, panel: '道具图谱', retouched: '道具图片已按意见修改并保存', notImage: '请选择图片文件' },
]

const NAME = '铜铃'
const COLOURS = { '255,0,0': 'A', '0,255,0': 'B', '0,0,255': 'first', '255,255,0': 'third' }

/** What the tiles really show, told by the colour of their pictures. */
async function picturesOf(tiles: Locator): Promise<string[]> {
  const pixels = await tiles.locator('img').evaluateAll((images: HTMLImageElement[]) =>
    images.map((image) => {
      const context = new OffscreenCanvas(1, 1).getContext('2d')!
      context.drawImage(image, 0, 0, 1, 1)
      return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)]
        .map((part) => (part < 9 ? 0 : part > 246 ? 255 : part))
        .join()
    }),
  )
  return pixels.map((pixel) => Reflect.get(COLOURS, pixel) ?? 'other')
}

test.each(PANELS)(
  '$panel: a deletion and uploads during a retouch all count',
  async ({ kind, panel, group, ...texts }) => {
    const { label } = kind
    const [a, b] = ['a', 'b'].map((name) => `assets/projects/p1/${kind.folder}/one/${name}.png`) as [string, string]
    const studio = await openStudio({
      workspace: aPayload(
        { [kind.collection]: [{ id: 'one', name: NAME, description: '旧物', [kind.field]: [a, b] }] },
        IMAGE_LINE_ON,
      ),
      prepare: (folder) =>
        Promise.all([writePicture(storedFile(folder, a), '#f00'), writePicture(storedFile(folder, b), '#0f0')]),
    })
    const file = (name: string) => join(studio.filesDir, name)
    const files = [
      await writePicture(file('一.png'), '#00f'),
      file('二.png'),
      await writePicture(file('三.png'), '#ff0'),
    ]
    await Promise.all([writeFile(file('二.png'), 'no picture'), writeFile(file('说明.pdf'), '%PDF-1.7')])
    const tiles = () => imageTiles(studio.page, kind)
    async function openEditor() {
      if (group) await openRecord(studio.page, group)
      await openRecord(studio.page, NAME)
    }

    let { page } = studio
    await openPanel(studio, '雾港来信', panel)
    await button(page, `新增${label}`).click()
    await uploadImages(studio, [file('说明.pdf')])
    await shown(page, texts.notImage)
    await save(page, '取消')

    await openEditor()
    const release = studio.cloud.images.hold()
    await tiles().first().getByRole('button', { name: '预览', exact: true }).click()
    await field(page, '修图意见').fill('加一道裂纹')
    await button(page, '按意见修图').click()
    await studio.cloud.waitForRequest(`${IMAGE_GATEWAY_PATH}/upscale`)
    await closeDialog(page, `${label}图片预览`)
    await tiles().nth(1).getByRole('button', { name: '删除', exact: true }).click()
    await shown(page, '这部作品没有加入团队云，删除后不能恢复。')
    await answerQuestion(page, '删除')
    await shown(page, `已删除${label}图片`)
    await uploadImages(studio, files)
    await page.getByText(`2 张${label}图片已保存，1 张上传失败，请重新选择：二.png（图片已损坏，无法读取）`).waitFor()
    release()
    await shown(page, texts.retouched)
    await expect.poll(() => picturesOf(tiles())).toEqual(['A', 'first', 'third', 'other'])
    const stored = storedImages(studio, kind, NAME)
    expect(stored).toEqual([a, ...Array(3).fill(expect.stringMatching(/^assets\/projects\/p1\//))])
    await save(page)

    await studio.restart()
    page = studio.page
    expect(storedImages(studio, kind, NAME)).toEqual(stored)
    expect(studio.query(`SELECT name FROM ${kind.table}`)).toEqual([{ name: NAME }])
    await openPanel(studio, '雾港来信', panel)
    await openEditor()
    await expect.poll(() => picturesOf(tiles())).toEqual(['A', 'first', 'third', 'other'])

    // The keyboard's right click. Its picture moves, and the focus goes with it.
    await tiles().nth(2).getByRole('button', { name: /^打开/ }).press('Shift+F10')
    await expect.poll(() => picturesOf(tiles())).toEqual(['third', 'A', 'first', 'other'])
    const moved = tiles().first().getByRole('button', { name: /^打开/ })
    await expect.poll(() => moved.evaluate((element) => element === document.activeElement)).toBe(true)
    await button(tiles().nth(1), '设为封面').press('Enter')
    await expect.poll(() => picturesOf(tiles())).toEqual(['A', 'third', 'first', 'other'])
    await button(page, '整理图片').click()
    for (const position of [2, 4]) await page.getByRole('checkbox', { name: `选择第 ${position} 张图片` }).check()
    await button(page, '删除选中的 2 张').click()
    await answerQuestion(page, '确认批量删除')
    await shown(page, `已删除 2 张${label}图片`)
    expect(storedImages(studio, kind, NAME)).toEqual([stored[0], stored[1]])
    expect(studio.pageErrors).toEqual([])
  },
)

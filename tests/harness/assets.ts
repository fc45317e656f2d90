// What an author does in the panels of characters, scenes and props.
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { AssetKind } from '@shared/assets/kinds'
import { CLOUD_IMAGE_MODEL, CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { button } from './home'
import type { Studio } from './studio'
import { card } from './workbench'

export const IMAGE_LINE_ON = { appSettings: { imageProvider: CLOUD_IMAGE_PROVIDER, imageModel: CLOUD_IMAGE_MODEL } }

/** Forty frames of silence. */
export const SILENT_MP3 = Buffer.concat(
  Array.from({ length: 40 }, () => Buffer.from('fffb9064'.padEnd(417 * 2, '0'), 'hex')),
)

export async function writePicture(path: string, background: string): Promise<string> {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(
    path,
    await sharp({ create: { width: 640, height: 360, channels: 3, background } })
      .png()
      .toBuffer(),
  )
  return path
}

export const storedFile = (userDataDir: string, image: string) => join(userDataDir, 'data', image)

/** The list in the row of the record with this name. */
export function storedImages(studio: Studio, { table, column }: AssetKind, name: string): string[] {
  const [row] = studio.query<{ images: string }>(`SELECT ${column} AS images FROM ${table} WHERE name = ?`, name)
  return JSON.parse(row?.images ?? '[]')
}

export const openRecord = (page: Page, name: string) =>
  card(page, name).getByRole('button', { name, exact: true }).click()

/** Opens its form, and keeps the text that is there where the AI has written another one meanwhile. */
export async function openRecordAsItIs(page: Page, name: string): Promise<void> {
  await openRecord(page, name)
  await page.getByRole('dialog', { name: /^编辑/ }).first().waitFor()
  const decline = button(page, '放弃')
  if (!(await decline.isVisible())) return
  await decline.click()
  await decline.waitFor({ state: 'hidden' })
}

export const imageTiles = (page: Page, { label }: AssetKind) =>
  page.getByRole('region', { name: `${label}图片`, exact: true }).getByRole('figure')

export const uploadImages = (studio: Studio, files: string[]) =>
  studio.chooseFiles(files, () => button(studio.page, '上传图片').click())

/** Presses a button of the question on show, and waits until that has gone. */
export async function answerQuestion(page: Page, name: string): Promise<void> {
  const question = page.locator('.n-dialog')
  await question.getByRole('button', { name, exact: true }).click()
  await question.waitFor({ state: 'detached' })
}

export async function closeDialog(page: Page, name: string): Promise<void> {
  const dialog = page.getByRole('dialog', { name, exact: true })
  await dialog.getByRole('button', { name: '关闭', exact: true }).first().click()
  await dialog.waitFor({ state: 'hidden' })
}

/** In a panel whose head shows the style of the project. */
export async function chooseStyle({ page }: Pick<Studio, 'page'>, name: string): Promise<void> {
  await page.getByRole('region', { name: '视觉风格', exact: true }).locator('.n-select').first().click()
  await page.locator('.n-base-select-option').getByText(name).first().click()
}

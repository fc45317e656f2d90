// What an author brings in as files, and takes out.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { expectNotice, exportArchive, openSettings, pickArchive, startImport } from '../harness/archives'
import { uploadImages, writePicture } from '../harness/assets'
import { button } from '../harness/home'
import { save } from '../harness/workbench'
import { openAnyCard } from './card-steps'
import { beginReplacement, type Desk, inStore, isDrama, openAnyChapter, typeInto, untilAcknowledged } from './desk'
import { assetPlace, PRESENT, picturePlace } from './inspection'
import { type Change, placeOf } from './ledger'

const CHARACTER = ASSET_KINDS.character

export async function addPicture(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const { page } = studio
  const colour = `#${random.between(0x100000, 0xffffff).toString(16)}`
  const file = await writePicture(join(studio.filesDir, '画像.png'), colour)
  const { book, name } = await openAnyCard(desk, 'character')
  // Where no picture was ever wanted, they are folded away.
  const fold = page.locator('summary', { hasText: '角色图片' })
  await fold.or(button(page, '上传图片')).first().waitFor()
  if (await fold.isVisible()) await fold.click()
  const stored = ledger.begin([picturePlace(assetPlace(book, CHARACTER, name), await readFile(file)), PRESENT])
  await expectNotice(studio, '已上传 1 张角色图片', () => uploadImages(studio, [file]))
  stored()
  await save(page, '取消')
}

/** The book as it was comes back, over what was written since or beside it. */
export async function importArchive(desk: Desk): Promise<void> {
  const { studio, ledger, random } = desk
  const { page } = studio
  const chapter = await openAnyChapter(desk)
  const { book, place } = chapter
  await typeInto(desk, chapter)
  await untilAcknowledged(desk)
  const exported = ledger.contentOf(book)
  const text = ledger.valueAt(place) ?? ''
  const file = join(studio.filesDir, `${random.text(8)}.pvan`)
  await openSettings(studio, await inStore<string>(desk, book, 'return bookId'))
  await exportArchive(studio, file)

  const overwrites = random.chance(0.5)
  if (overwrites) {
    await inStore(desk, book, 'store.openChapterStudio(store.selectedChapterId)')
    await typeInto(desk, chapter)
    await untilAcknowledged(desk)
    beginReplacement(desk, place, text)
  } else {
    const renamed = `${isDrama(chapter) ? '短剧' : '小说'}${random.text(4)}`
    const under = (title: string): Change[] => [
      [title, PRESENT],
      ...exported.map(([path, value]): Change => [placeOf(title, path), value]),
    ]
    ledger.begin(...under(renamed))
    ledger.beginRemoval(book)
    ledger.require(`${book}: lost by a new name`, (found) => found.has(book) || found.has(renamed))
    await inStore(desk, book, `store.updateProject(bookId, { title: '${renamed}' }); await store.persistWorkspace()`)
    ledger.acknowledge()
    ledger.begin(...under(book))
  }
  await pickArchive(studio, file)
  if (overwrites) await page.getByText('覆盖项目', { exact: true }).click()
  await startImport(studio)
  ledger.acknowledge()
}

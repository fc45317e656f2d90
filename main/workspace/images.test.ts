import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { normalizeCharacterAppearanceVariants } from '@shared/characters/appearance'
import { aCharacter, aPayload } from '@shared/testing/builders'
import type { WorkspacePayload } from '@shared/workspace/types'
import { expect, it, vi } from 'vitest'
import { openSeededWorkspace } from './testing'

const managed = (name: string) => `assets/projects/p1/characters/hero/${name}.png`
const [A, B, C] = [managed('a'), managed('b'), managed('c')]
const CLOUD = 'cloud-asset://p1/m'
const borrowed = (folder: string) => `assets/projects/${folder}/a.png`
const MARKED = managed(`a-${'0'.repeat(16)}`)
const inline = (bytes: string) => `data:image/png;base64,${btoa(bytes)}`
const withImages = (characterImages: string[]) =>
  aPayload({ characters: [aCharacter({ id: 'hero', characterImages })] })
const heroOf = (payload?: WorkspacePayload) => payload!.workspaces.p1!.characters[0]!

it.each([
  { stored: [A, B], incoming: [A], removed: [], written: [A, B], repaired: true },
  { stored: [A, B], incoming: [A], removed: [B], written: [A], repaired: false },
  { stored: [A, B], incoming: [B, CLOUD, A], removed: [], written: [B, CLOUD, A], repaired: false },
  { stored: [A], incoming: [C, A], removed: [], written: [A], repaired: true },
  { stored: [CLOUD], incoming: [], removed: [], written: [], repaired: false },
  {
    stored: [borrowed('p2/characters/lin'), borrowed('p3/characters/su')],
    ...{ incoming: [A, MARKED], removed: [], written: [A, MARKED], repaired: false },
  },
])('protects stored images: %j', async ({ stored, incoming, removed, written, repaired }) => {
  const workspace = await openSeededWorkspace(withImages(stored))
  workspace.store.steps.add('images', { readRemovedImages: () => new Map([['p1:character:hero', removed]]) })
  const page = await workspace.load()
  heroOf(page).characterImages = incoming
  await workspace.channels.invoke('publishWorkspaceSync', page)
  expect(workspace.channels.sent[0]?.exceptWindowId).toBe(repaired ? undefined : 'window-1')
  expect(heroOf(workspace.channels.events('onWorkspaceSync')[0]).characterImages).toEqual(written)
  await workspace.save(page)
  expect(heroOf(await workspace.stored()).characterImages).toEqual(written)
})

it('a look shows the cover that was made its face, and keeps the pictures that it alone has', async () => {
  const { load, save, stored } = await openSeededWorkspace(withImages([A, B]))
  const looks = (...images: string[][]) =>
    normalizeCharacterAppearanceVariants(images.map((of, at) => ({ id: `look-${at}`, images: of })))
  const page = await load()
  for (const faces of [looks([A], [C]), looks([B], [])]) {
    heroOf(page).appearanceVariants = faces
    await save(page)
  }
  expect(heroOf(await stored()).appearanceVariants.map(({ images }) => images)).toEqual([[B], [C]])
})

it('moves inline images into files without writing over another', async () => {
  const { dataDirectory, load, save, stored } = await openSeededWorkspace(withImages([inline('first')]))
  const page = await load()
  expect(heroOf(page).characterImages).toEqual([managed('character-1')])
  heroOf(page).characterImages = [inline('second'), inline('first')]
  await save(page)
  const files = heroOf(await stored()).characterImages.map((path) => readFileSync(join(dataDirectory, path), 'utf8'))
  expect(files).toEqual(['second', 'first'])
})

it('keeps an image inline while it cannot be written, and tries again', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const { dataDirectory, load, save, stored } = await openSeededWorkspace(withImages([]))
  const obstacle = join(dataDirectory, 'assets', 'projects')
  mkdirSync(join(dataDirectory, 'assets'))
  writeFileSync(obstacle, '')
  const page = await load()
  heroOf(page).characterImages = [inline('only copy')]
  await save(page)
  expect(heroOf(await stored()).characterImages).toEqual([inline('only copy')])
  rmSync(obstacle)
  await save(page)
  expect(heroOf(await stored()).characterImages).toEqual([managed('character-1')])
  warn.mockRestore()
})

it('keeps the images of a prop that was stored later than the page knows', async () => {
  const [lent, copy] = [borrowed('p2/props/note'), borrowed('p1/props/letter')]
  const prop = { id: 'letter', name: '旧信', propImages: [lent], updatedAt: '2025-01-01T00:00:00.000Z' }
  const { store, load, save, stored } = await openSeededWorkspace(aPayload({ propItems: [prop] }))
  const page = await load()
  const updatedAt = '2025-06-01T00:00:00.000Z'
  const db = await store.ensureWorkspaceDb()
  db.prepare('UPDATE prop_items SET prop_images_json = ?, updated_at = ?').run(JSON.stringify([lent, CLOUD]), updatedAt)
  page.workspaces.p1!.propItems[0]!.propImages = [copy, `${CLOUD}2`]
  await save(page)
  expect((await stored()).workspaces.p1?.propItems).toMatchObject([
    { propImages: [copy, `${CLOUD}2`, CLOUD], updatedAt },
  ])
})

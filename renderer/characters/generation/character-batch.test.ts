/*
 * Runs the character batch against a real store, asset kit and batch dialog, with only its two
 * paid steps, writing the look and drawing the picture, replaced by stubs. Each test starts a
 * batch through `startBatch`, moves the fake clock forward and then looks at the calls of the
 * stub, at the store or at the buttons on the page. Together they check that a picture is not
 * ordered twice and that new pictures become covers only when asked.
 */
import { useAssetKit } from '@renderer/assets/kit'
import { useAssetBatch } from '@renderer/assets/tasks/batch'
import { runImageTask } from '@renderer/assets/tasks/image-task'
import { useFakeClock } from '@renderer/store/testing'
import { setUpInApp } from '@renderer/testing/set-up-in-app'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { deferred } from '@shared/async/waits'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aWorkspace } from '@shared/testing/builders'
import { expect, test, vi } from 'vitest'
import type { AppearanceText } from './appearance-text'
import type { BaseCandidates } from './base-candidates'
import { useCharacterBatch } from './character-batch'

useFakeClock()

const [OLD, NEW] = ['assets/projects/p1/characters/c/old.png', 'assets/projects/p1/characters/c/new.png']
const REORDERED = { success: true as const, images: [], operationId: 'o', resolutionPending: false }

/**
 * `look` answers for the text step and `drawn` for the picture step. Neither stub stores anything
 * by itself, so a test that needs a stored result must write it. The mode is set on the dialog,
 * since the batch reads it from there when it starts.
 */
async function startBatch(look: Promise<string>, drawn: () => Promise<void>, card = {}, mode = 'missing') {
  const library = libraryOf(0)
  library.workspaces.p1 = aWorkspace({ characters: [{ id: 'c', name: '许知夏', ...card }] })
  const { store, pinia } = await startStore(library, { queueWorkspaceImageEntityOperation: async () => REORDERED })
  store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
  const setUp = setUpInApp(pinia, () => {
    const kit = useAssetKit(ASSET_KINDS.character)
    const appearance = { generateAppearanceForCharacter: () => look } as unknown as AppearanceText
    const candidates = { generateCharacterImageForCard: drawn } as unknown as BaseCandidates
    const steps = { appearance, candidates }
    const dialog = useAssetBatch(kit)
    dialog.mode = mode
    const batch = useCharacterBatch(kit, dialog, () => store.characters, steps)
    return { kit, start: batch.startBatchGenerateCharacters }
  })
  return { store, ...setUp }
}

test('a picture whose connection broke may be paid for, so it is not ordered again, and the batch says that it failed', async () => {
  const drawn = vi.fn(() => Promise.reject(new Error('作图请求失败：连接中断')))
  const { store, start } = await startBatch(Promise.resolve('齐肩短发'), drawn)
  const batch = start()
  // A minute leaves room for a retry to show itself. Only the text step is wrapped in the batch's
  // retry, so the failed picture step must stay at one call.
  await vi.advanceTimersByTimeAsync(60_000)
  await batch
  expect(drawn).toHaveBeenCalledOnce()
  expect(store.recentAiTasks.map(({ stage }) => stage)).toEqual(['error'])
})

test('a portrait that the author orders while the batch writes the look is not paid for twice', async () => {
  const [look, portrait] = [deferred<string>(), deferred<void>()]
  const drawn = vi.fn(async () => {})
  const { store, kit, start } = await startBatch(look.promise, drawn)
  const batch = start()
  // Lets the batch pass its first wait for running pictures and stop at the unwritten look. Only
  // then is the portrait ordered, so it is the second wait that has to notice it.
  await vi.advanceTimersByTimeAsync(100)
  const entry = { owner: kit.ownerOf('c'), label: '', description: '', failure: '', isPortrait: true }
  const order = runImageTask(kit, entry, () => portrait.promise)
  look.resolve('齐肩短发')
  await vi.advanceTimersByTimeAsync(100)
  expect(drawn).not.toHaveBeenCalled()
  // The picture must be in the store before the order ends: the batch then wakes, finds an image
  // on the card and returns without drawing.
  store.updateCharacter('c', { characterImages: ['a.png'] })
  portrait.resolve()
  await vi.advanceTimersByTimeAsync(100)
  await Promise.all([order, batch])
  expect(drawn).not.toHaveBeenCalled()
})

test('what was drawn anew takes the place of the old pictures in one step, also in the look from which others are drawn', async () => {
  const base = { id: 'base', name: '基础形象', kind: 'base', images: [OLD] }
  const costume = { id: 'gown', name: '婚纱', kind: 'costume', images: ['gown.png'] }
  const card = { characterImages: [OLD], baseAppearanceId: 'base', appearanceVariants: [base, costume] }
  // `store` and `kit` are assigned on the next line, which works because nothing is drawn before
  // `start()`.
  const drawn = async () => void store.applyGeneratedWorkspaceImageCandidates(kit.ownerOf('c'), [NEW])
  const { store, kit, start } = await startBatch(Promise.resolve('齐肩短发'), () => drawn(), card, 'all')
  const batch = start()
  await vi.advanceTimersByTimeAsync(5000)
  await batch
  // The new picture is first added behind the old one; the order changes only once the offer is
  // accepted.
  expect(store.characters[0]?.characterImages).toEqual([OLD, NEW])
  const offers = () =>
    [...document.querySelectorAll('button')].filter(({ textContent }) => textContent === '全部设为封面')
  expect(offers()).toHaveLength(1)
  // As another page would find it.
  vi.resetModules()
  // Imported after the reset, the module starts with fresh state, so the second offer can't come
  // from what the first copy remembers.
  const { resumeCoverOffer } = await import('@renderer/assets/tasks/new-covers')
  resumeCoverOffer(kit, 'p1')
  await vi.advanceTimersByTimeAsync(100)
  expect(offers()).toHaveLength(2)
  offers()[1]?.click()
  await vi.advanceTimersByTimeAsync(1000)
  // One click moves the new picture to the front in the card and in its base look, while the
  // costume keeps its own.
  expect(store.characters[0]).toMatchObject({
    characterImages: [NEW, OLD],
    appearanceVariants: [{ images: [NEW, OLD] }, { images: ['gown.png'] }],
  })
})

// What the scenario cannot bring about on cue: late answers, limits and many episodes.
import { useCompliance } from '@renderer/characters/compliance/compliance'
import { pass, useFakeClock } from '@renderer/store/testing'
import { chosenImagesOf } from '@renderer/storyboard/chosen-images'
import { setUpInApp } from '@renderer/testing/set-up-in-app'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import { assetInventory, meantInEpisode } from '@shared/episodes/inventory'
import { normalizeChapterAssetAssociationOverrides } from '@shared/images/associations'
import { aCharacter, aWorkspace } from '@shared/testing/builders'
import { NDialogProvider, NMessageProvider } from 'naive-ui'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createApp, h, nextTick, ref, shallowRef } from 'vue'
import type { EpisodeAssetAuditReply } from '../audit-types'
import { type EpisodeAssetCard, MAX_RETAINED_EPISODE_ASSET_CARDS, type RetainedCard, retainCards } from './cards'
import EpisodeCard from './EpisodeCard.vue'
import { useEpisodeAudit } from './use-audit'
import { type SegmentContext, useEpisodeAssets } from './use-episode-assets'
import { useImageChoice } from './use-image-choice'
import { useEpisodePreview } from './use-preview'

useFakeClock()

const imagesOf = (id: string, count: number) =>
  Array.from({ length: count }, (_, index) => `assets/projects/p1/characters/${id}/${index}.png`)
const REORDERED = { success: true as const, images: [], operationId: 'o', resolutionPending: false }

function usePanel() {
  const isShown = ref(true)
  const assets = useEpisodeAssets(isShown, ref(false), (): SegmentContext | undefined => audit.segmentContext)
  const audit = useEpisodeAudit(isShown, () => assets.texts)
  return { assets, audit, choice: useImageChoice(assets, audit), preview: useEpisodePreview(assets) }
}

/** Episodes that name 林晚, who has eleven pictures, and 陈默, who has one. */
async function openPanel(members: Partial<PlatformApi> = {}) {
  const library = libraryOf(3, 1)
  const chapters = library.workspaces.p1!.chapters.map((chapter) => ({
    ...chapter,
    content: '<p>林晚：陈默，走。</p>',
  }))
  const characters = [
    aCharacter({ id: 'lin', name: '林晚', characterImages: imagesOf('lin', 11) }),
    aCharacter({ id: 'chen', name: '陈默', characterImages: imagesOf('chen', 1) }),
  ]
  library.workspaces.p1 = aWorkspace({ chapters, characters, outlineVolumes: library.workspaces.p1!.outlineVolumes })
  const started = await startStore(library, members)
  const replies = shallowRef<((reply: EpisodeAssetAuditReply) => void)[]>([])
  vi.stubGlobal(
    'Worker',
    class {
      onmessage?: (event: { data: EpisodeAssetAuditReply }) => void
      terminate() {}
      postMessage() {
        replies.value = [...replies.value, (data) => this.onmessage?.({ data })]
      }
    },
  )
  onTestFinished(() => void vi.unstubAllGlobals())
  const opened = setUpInApp(started.pinia, usePanel)
  const card = (name: string) => opened.assets.cards.find((each) => each.name === name)!
  return { ...started, ...opened, card, replies }
}

it('takes ten pictures for a split, counts none of a removed card, and keeps them when the default changes', async () => {
  const queueWorkspaceImageEntityOperation = vi.fn(async () => REORDERED)
  const { store, assets, choice, card } = await openPanel({ queueWorkspaceImageEntityOperation })
  for (const _ of imagesOf('lin', 11)) {
    assets.toggleScriptSplitSelection(card('林晚'))
    assets.step(card('林晚'), 1)
  }
  const chosen = () => chosenImagesOf('p1', 'p1-c1')
  expect(chosen()['character:lin']).toEqual(imagesOf('lin', 10))

  assets.browsed.set('character:lin', imagesOf('lin', 3)[2]!)
  choice.open(card('林晚'))
  choice.scope = 'project'
  await choice.save()
  expect(store.characters[0]?.characterImages.slice(0, 2)).toEqual([imagesOf('lin', 3)[2], imagesOf('lin', 1)[0]])
  expect(chosen()['character:lin']).toEqual(imagesOf('lin', 10))

  assets.removeCard(card('林晚'))
  assets.toggleScriptSplitSelection(card('陈默'))
  expect(chosen()).toEqual({ 'character:chen': imagesOf('chen', 1) })
})

it('ticks a card while the picture on show is one that goes with the split', async () => {
  const { pinia, assets, card } = await openPanel()
  const Card = {
    setup() {
      const compliance = useCompliance(assets.kits.character)
      return () => h(EpisodeCard, { card: card('林晚'), isActive: true, assets, compliance })
    },
  }
  const app = createApp(() => h(NMessageProvider, () => h(NDialogProvider, () => h(Card))))
  const element = document.createElement('div')
  app.use(pinia).mount(element)
  onTestFinished(() => app.unmount())
  const tick = () => element.querySelector<HTMLElement>('.pick')!
  const titles: string[] = []
  for (const act of [() => tick().click(), () => assets.step(card('林晚'), 1), () => assets.step(card('林晚'), -1)]) {
    act()
    await nextTick()
    titles.push(tick().title)
  }
  expect(titles).toEqual(['取消拆剧本图片参考', '选择给拆剧本参考', '取消拆剧本图片参考'])
})

it('lets go of an asset put in by hand, which stays while the text names it', async () => {
  const { store, assets, card } = await openPanel()
  const names = () => assets.cards.map(({ name, source }) => `${name} ${source}`)
  store.updateChapterAssetAssociationOverrides('p1-c1', { ...assets.overrides, includedCharacterIds: ['lin'] })
  expect(names()).toEqual(['林晚 manual', '陈默 automatic'])
  assets.removeCard(card('林晚'))
  expect(names()).toEqual(['林晚 automatic', '陈默 automatic'])
  assets.removeCard(card('林晚'))
  expect(names()).toEqual(['陈默 automatic'])

  // Nothing could put this one back.
  await store.addTemporaryImages('p1', 'p1-c1', [{ id: 'map', name: '站位图', path: 'map.png', createdAt: '' }])
  const removing = assets.removeCard(card('站位图'))
  await pass(0)
  expect(names()).toHaveLength(2)
  const buttons = [...document.querySelectorAll<HTMLElement>('[role="dialog"] button')]
  buttons.find(({ textContent }) => textContent === '移除')?.click()
  await removing
  expect(names()).toEqual(['陈默 automatic'])
})

it('tells the namesakes apart among whom the author chooses', async () => {
  const { store, assets } = await openPanel()
  store.createCharacter({ name: '陈默', role: '船工' })
  expect(assets.cards.map(({ name }) => name).sort()).toEqual(['林晚', '陈默', expect.stringContaining('陈默（船工')])
})

it('takes a name for the one bearer whom the author has left in the episode', () => {
  const cast = ['捕快', '伙计'].map((role) => aCharacter({ id: role, name: '小李', role }))
  const inventory = assetInventory([...cast, aCharacter({ id: 'lin' })], [], [])
  const idsWithout = (...excludedCharacterIds: string[]) =>
    meantInEpisode(inventory, normalizeChapterAssetAssociationOverrides({ excludedCharacterIds })).map(({ id }) => id)
  expect([idsWithout(), idsWithout('捕快'), idsWithout('捕快', '伙计', 'lin')]).toEqual([
    ['捕快', '伙计', 'lin'],
    ['伙计', 'lin'],
    ['捕快', '伙计', 'lin'],
  ])
})

it('saves a draft of the associations beside what another window has chosen meanwhile', async () => {
  const { store, assets } = await openPanel()
  const base = assets.overrides
  store.updateChapterAssetAssociationOverrides('p1-c1', { ...base, excludedCharacterIds: ['chen'] })
  assets.saveAssociations({ base, own: { ...base, includedCharacterIds: ['lin'] } })
  expect(assets.overrides).toMatchObject({ includedCharacterIds: ['lin'], excludedCharacterIds: ['chen'] })
})

it('puts a marked picture into the episode where it was marked, whatever was opened meanwhile', async () => {
  const rendered = deferred<AnswerOf<'renderAnnotatedAssetImage'>>()
  const asset = { id: 't2', name: '门-标注.png', path: 'assets/projects/p1/episodes/p1-c1/t2.png', createdAt: '' }
  const saveEpisodeTemporaryAssetImage = vi.fn(async () => ({ success: true as const, asset }))
  const members = { renderAnnotatedAssetImage: () => rendered.promise, saveEpisodeTemporaryAssetImage }
  const { store, preview, card } = await openPanel(members)
  await store.addTemporaryImages('p1', 'p1-c1', [{ ...asset, id: 't1', name: '门.v2.jpg', path: 'assets/t1.jpg' }])
  preview.open(card('门.v2.jpg'))
  const saving = preview.savePreviewAsAlternate([{ tool: 'pen', points: [{ x: 0, y: 0 }], color: '#ff3b30' }])
  await store.openProject('p2')
  rendered.resolve({ success: true, dataUrl: 'data:image/png;base64,AA==' })
  await saving
  expect(saveEpisodeTemporaryAssetImage).toHaveBeenCalledWith(
    expect.objectContaining({ chapterId: 'p1-c1', fileName: '门.v2-标注.png' }),
  )
  expect(store.chapters[0]?.assetAssociationOverrides.temporaryImages).toEqual([])
  await store.openProject('p1')
  expect(card('门-标注.png').images).toEqual([asset.path])
})

it('audits once the author pauses, and drops what was found in another episode', async () => {
  const { store, audit, replies } = await openPanel()
  const result = { issues: [], warnings: ['旧'], segments: [] }
  for (const text of ['一', '二', '三']) {
    store.updateChapterContent(`<p>${text}</p>`)
    await pass(300)
  }
  expect([audit.pending, replies.value.length]).toEqual([true, 0])
  await pass(100)
  replies.value[0]?.({ result })
  await pass(0)
  expect([audit.pending, audit.result]).toEqual([false, result])

  store.selectChapter('p1-c2')
  await pass(500)
  store.selectChapter('p1-c3')
  await pass(0)
  replies.value[1]?.({ result })
  await pass(0)
  expect([audit.pending, audit.result]).toEqual([true, undefined])
})

it('keeps the pictures of the episodes seen last', () => {
  const cardsOf = (episode: number) =>
    Array.from({ length: 25 }, (_, index) => ({ key: `prop:${episode}-${index}` }) as EpisodeAssetCard)
  let held: RetainedCard[] = []
  for (const episode of [1, 2, 1, 3]) held = retainCards(held, cardsOf(episode), () => true, held.length + episode)
  const kept = (episode: number) => held.filter(({ card }) => card.key.startsWith(`prop:${episode}-`)).length
  expect([held.length, kept(1), kept(2), kept(3)]).toEqual([MAX_RETAINED_EPISODE_ASSET_CARDS, 25, 10, 25])
  expect(retainCards(held, [], (key) => key === 'prop:1-0', 9).map(({ card }) => card.key)).toEqual(['prop:1-0'])
})

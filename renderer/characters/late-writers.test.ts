/*
 * Checks what happens when several writers meet on one character: the model's late answer, the
 * open form, a teammate's change in the store, a batch, and a project switch in between. `start`
 * mounts the real editor, text, picture, variant and compliance parts over one store and holds the
 * model's answer back. The tests change the form or the store while work is pending, release the
 * answer, and compare `stored()` with `editor.form`. Those two may differ on purpose, since what
 * is typed stays in the form until it is saved.
 */
import { useAssetKit } from '@renderer/assets/kit'
import { useAssetBatch } from '@renderer/assets/tasks/batch'
import { useFakeClock } from '@renderer/store/testing'
import { setUpInApp } from '@renderer/testing/set-up-in-app'
import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import type { AiTaskContext } from '@shared/ai/types'
import { ASSET_KINDS } from '@shared/assets/kinds'
import { deferred } from '@shared/async/waits'
import type { AnswerOf, PlatformApi } from '@shared/channels'
import { buildLegacyBaseAppearance } from '@shared/characters/appearance'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aWorkspace } from '@shared/testing/builders'
import { createBuiltInVisualStyleProfile } from '@shared/visual-style/built-in-presets'
import { findCanvasImageStyle } from '@shared/visual-style/canvas-styles'
import { expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { useCompliance } from './compliance/compliance'
import { useCharacterEditor } from './editor/character-editor'
import { buildCharacterFormPayload } from './editor/character-form'
import { useAppearanceText } from './generation/appearance-text'
import { useBaseCandidates } from './generation/base-candidates'
import { useCanvasStyle } from './generation/canvas-style'
import { useVariantEditing } from './variants/variant-editing'
import { useVariantImages } from './variants/variant-images'

useFakeClock()

const OLD = '白袍剑客。'
const ANSWER = '三十岁上下，黑发束起，身形清瘦，腰间悬一柄旧剑，脚踏布靴。'

/** The open form of a swordsman, and a model that answers when it is told to. */
async function start(api: Partial<PlatformApi> = {}) {
  const library = libraryOf(0, 0)
  library.workspaces.p1 = aWorkspace({
    characters: [{ id: 'c', name: '沈砚', description: '剑客', appearanceDescription: OLD }],
  })
  // One promise serves all orders. Until a test resolves it every order hangs; afterwards each
  // later order is answered without further help.
  const reply = deferred<void>()
  const orders: { context: AiTaskContext<'character-appearance'> }[] = []
  // Orders are recorded before the wait, so a test can count them or read their context even while
  // no answer has come.
  const generateAi = async (order: (typeof orders)[number]) => {
    orders.push(order)
    await reply.promise
    return { success: true, result: { appearanceDescription: ANSWER }, meta: {} }
  }
  const started = await startStore(library, {
    generateAi: generateAi as unknown as PlatformApi['generateAi'],
    ...api,
  })
  // All parts share one kit and one editor, as they do in the panel, so that an answer from one
  // part meets the form that another has changed.
  const { editor, ...parts } = setUpInApp(started.pinia, () => {
    const kit = useAssetKit(ASSET_KINDS.character)
    const editor = useCharacterEditor(kit)
    const looks = useVariantImages(kit, editor, useAssetBatch(kit))
    const [text, editing] = [useAppearanceText(kit, editor), useVariantEditing(kit, editor)]
    const candidates = useBaseCandidates(kit, editor, text, useCanvasStyle(kit))
    return { editor, text, looks, editing, compliance: useCompliance(kit), candidates }
  })
  editor.open('c')
  // Reads the store anew on each call, and so shows what is saved, not what stands in the form.
  const stored = () => started.store.characters[0]?.appearanceDescription
  return { ...started, orders, reply, editor, ...parts, stored }
}

it('an answer fills a blank, and stands beside a text that is there', async () => {
  const { reply, editor, text, stored } = await start()
  reply.resolve()
  await text.handleGenerateAppearance()
  await nextTick()
  expect([stored(), editor.form.appearanceDescription]).toEqual([OLD, OLD])
  expect(text.offer).toMatchObject({ show: true, fields: [{ original: OLD, suggested: ANSWER }] })
  // Taking the offer fills the form alone: the store still holds the old text until the form is
  // saved.
  text.takeOffer({ [text.offer.fields[0]!.key]: ANSWER })
  expect([stored(), editor.form.appearanceDescription, text.offer.show]).toEqual([OLD, ANSWER, false])

  // The blank in the form is what counts. The store still has the old text here, yet the answer
  // goes into both without an offer.
  editor.form.appearanceDescription = ''
  await text.handleGenerateAppearance()
  expect([stored(), editor.form.appearanceDescription, text.offer.show]).toEqual([ANSWER, ANSWER, false])
})

it('a look that is written for a picture follows the wish in the form, too', async () => {
  const { store, orders, reply, editor, candidates } = await start()
  store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
  // The wish is typed but not saved, and the empty description makes the picture step order a text
  // first, which is therefore `orders[0]`.
  Object.assign(editor.form, { appearanceDescription: '', appearanceGenerationRequirement: '眉尾有一道旧疤' })
  reply.resolve()
  await candidates.handleGenerateCharacterImage()
  expect(orders[0]?.context.userAppearanceRequirement).toBe('眉尾有一道旧疤')
})

it('an answer that comes after its form was left waits there, beside what was typed meanwhile', async () => {
  const { reply, editor, text, stored } = await start()
  editor.form.appearanceDescription = ''
  const work = text.handleGenerateAppearance()
  await nextTick()
  // The order went out while the field was blank. By the time of the answer it is filled and
  // saved, so the answer may no longer go straight in.
  editor.form.appearanceDescription = '我写的。'
  await editor.submit()
  reply.resolve()
  await work
  await nextTick()
  // With the form left there is nowhere to show the offer, so a message reports that the existing
  // text was kept.
  expect([stored(), text.offer.show]).toEqual(['我写的。', false])
  expect(document.body.textContent).toContain('：已保留现有的外型描述')
  editor.open('c')
  await nextTick()
  expect(text.offer).toMatchObject({ show: true, fields: [{ original: '我写的。', suggested: ANSWER }] })
  // Taking no field settles the offer as well: the text stays, and opening the form again doesn't
  // bring the offer back.
  text.takeOffer({})
  editor.close()
  editor.open('c')
  await nextTick()
  expect([editor.form.appearanceDescription, text.offer.show]).toEqual(['我写的。', false])
})

it('a button in the form asks before it writes over what somebody else has written', async () => {
  const { store, orders, editor, text, stored } = await start()
  editor.form.appearanceDescription = '我写的。'
  // Form and store have now both moved away from the text with which the form was opened, each in
  // its own way, which is the case that needs a question.
  store.updateCharacter('c', { appearanceDescription: '同事写的。' })
  const work = text.handleGenerateAppearance()
  // The dialog is rendered into the document outside the composables, so its button has to be
  // looked up there. The work hangs until it is clicked.
  const back = await vi.waitUntil(() =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.includes('返回修改')),
  )
  back.click()
  await work
  // Going back leaves both texts alone and comes before the order: the model is never asked.
  expect([stored(), editor.form.appearanceDescription, orders.length]).toEqual(['同事写的。', '我写的。', 0])
})

it('the step before a picture only adds to what is written, and refuses when that was changed', async () => {
  const { store, reply, editor, text, stored } = await start()
  // The last clause only says that the footwear is still to be filled in. It is dropped, the rest
  // is closed with a full stop, and the answer follows on a new line.
  const payload = { ...buildCharacterFormPayload(editor.form), appearanceDescription: '白袍剑客，鞋履待补充' }
  editor.form.appearanceDescription = payload.appearanceDescription
  const work = text.generateAppearanceForCharacter(editor.owner!, payload)
  reply.resolve()
  expect(await work).toBe(`白袍剑客。\n${ANSWER}`)
  expect([stored(), editor.form.appearanceDescription]).toEqual(Array(2).fill(`白袍剑客。\n${ANSWER}`))

  const second = text.generateAppearanceForCharacter(editor.owner!, payload)
  // The answer is already released, but it needs at least one turn of the promise queue. This
  // change runs in the same turn as the call, so it still lands before the answer.
  store.updateCharacter('c', { appearanceDescription: '我写的。' })
  await expect(second).rejects.toThrow('已保留现有的外型描述')
  expect(stored()).toBe('我写的。')
})

it('a batch goes on when another work is opened, and writes to its own', async () => {
  const { store, reply, editor, text } = await start()
  // Both are taken before the switch, because afterwards `store.characters` belongs to the other
  // project.
  const [owner, character] = [editor.owner!, store.characters[0]!]
  await store.openProject('p2')
  reply.resolve()
  await text.generateAppearanceForCharacter(owner, character)
  // The first project is read by its id, as it is no longer the open one.
  expect(store.getProjectWorkspace('p1').characters[0]?.appearanceDescription).toContain(ANSWER)
})

it('a batch that comes to a character keeps what stands unsaved in its form', async () => {
  const { store, reply, editor, text } = await start()
  editor.form.appearanceDescription = '我写的。'
  const work = text.generateAppearanceForCharacter(editor.owner!, store.characters[0]!)
  reply.resolve()
  // Whether the step succeeds or refuses is left open here; only the unsaved text in the form
  // matters.
  await work.catch(() => {})
  expect(editor.form.appearanceDescription).toBe('我写的。')
})

it('a look that a teammate adds while the form is open is there after the save, beside what was typed', async () => {
  const { store, editor } = await start()
  const base = buildLegacyBaseAppearance({})
  const look = (id: string, deltaDescription = '') => ({ ...base, id, deltaDescription })
  // The form has no edits yet, so it takes on this look from the store, and the next line can type
  // into it.
  store.updateCharacter('c', { appearanceVariants: [look('winter')] })
  editor.form.appearanceVariants[0]!.deltaDescription = '裘衣'
  // The teammate's copy of the winter look still has an empty description. The save must neither
  // put that over the typed text nor drop the look that the form didn't open with.
  store.updateCharacter('c', { appearanceVariants: [look('winter'), look('wounded', '臂上缠布')] })
  await editor.submit()
  expect(store.characters[0]?.appearanceVariants).toMatchObject([
    { id: 'winter', deltaDescription: '裘衣' },
    { id: 'wounded', deltaDescription: '臂上缠布' },
  ])
})

it('what is typed while the looks of a character are drawn counts for the next, and is saved by its author alone', async () => {
  const prompts: (string | undefined)[] = []
  // Types into the form in the middle of a drawing. The change to the third look comes while the
  // second is drawn, so it must show in the next prompt.
  const editGraphAssetImage: PlatformApi['editGraphAssetImage'] = async ({ prompt }) => {
    editor.form.role = '试写的一句'
    editor.form.appearanceVariants[2]!.deltaDescription = '臂上缠布'
    // `push` returns the new length, so the prompts give 1.png and 2.png.
    const image = `${prompts.push(prompt)}.png`
    return { success: true, result: { dataUrl: 'data:', stored: { images: [image], addedImages: [image] } } }
  }
  const { store, editor, looks } = await start({ editGraphAssetImage })
  store.updateAppSetting('imageProvider', CLOUD_IMAGE_PROVIDER)
  // The id doubles as the stable traits, which lets a prompt be recognised by the look it was
  // built for.
  const look = (id: string, images: string[] = []) => ({
    ...buildLegacyBaseAppearance({}),
    id,
    images,
    stableTraits: id,
  })
  store.updateCharacter('c', {
    baseAppearanceId: 'base',
    appearanceVariants: [look('base', ['base.png']), look('winter'), look('wounded')],
  })
  await looks.generateAllAppearanceVariantImages()
  // The base look has a picture already, so two of the three looks are drawn.
  expect(prompts).toEqual([expect.stringContaining('winter'), expect.stringContaining('臂上缠布')])
  // Drawing stores the pictures but not the sentence typed meanwhile, which stays in the form.
  expect([store.characters[0]?.role, editor.form.role]).toEqual(['', '试写的一句'])
})

it('the other looks take on the face of a new base, but for what the author has written there', async () => {
  const { store, editor, editing } = await start()
  store.updateCharacter('c', { characterImages: ['a.png'] })
  await editing.setCurrentAppearanceAsBase()
  // One look shares the traits of the base and the other has traits of its own. Only the first may
  // follow when the base changes.
  for (const traits of [OLD, '蒙面。']) {
    editing.addAppearanceVariant()
    editor.form.appearanceVariants.at(-1)!.stableTraits = traits
  }
  editor.form.appearanceDescription = ANSWER
  await editing.setCurrentAppearanceAsBase()
  const traits = store.characters[0]?.appearanceVariants.map(({ stableTraits }) => stableTraits)
  expect(traits).toEqual([ANSWER, ANSWER, '蒙面。'])

  // The base look, first in the list, now has traits that differ from the description on the card.
  // Making the current look the base would write over them, so a dialog shows them, and cancelling
  // keeps them.
  editor.form.appearanceVariants[0]!.stableTraits = '左眉有疤。'
  const confirmed = editing.setCurrentAppearanceAsBase()
  await vi.waitFor(() => expect(document.body.textContent).toContain('左眉有疤。'))
  const no = [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === '取消')
  no?.click()
  await confirmed
  expect(editor.form.appearanceVariants[0]?.stableTraits).toBe('左眉有疤。')
})

it('a look is asked for in the style of the project, unless people are drawn in another medium', async () => {
  const { store, orders, reply, text } = await start()
  reply.resolve()
  const profile = createBuiltInVisualStyleProfile('natural-life')
  store.updateVisualStyleProfile(profile)
  await text.handleGenerateAppearance()
  // Each call reads the project afresh, so the same profile yields one context before this change
  // and another after it.
  store.projects = store.projects.map((project) => ({ ...project, dramaMode: 'overseas' }))
  await text.handleGenerateAppearance()
  store.chooseCharacterCanvasStyle(findCanvasImageStyle('style-525')!)
  await text.handleGenerateAppearance()
  const [followed, overseas, other] = orders.map(({ context }) => context.characterVisualStyleContext)
  expect([followed, other]).toEqual([expect.stringContaining(profile.character.skin), ''])
  // The overseas context is the same text except that the skin is no longer called Chinese.
  expect(overseas).toBe(`${followed}`.replace('中国人肤色', '肤色'))
})

it('a check of all pictures does not bring back what a picture was told before it was checked again', async () => {
  // Holds back the check of all pictures, so that the check of a single one can start later and
  // yet finish first.
  const all = deferred<AnswerOf<'validateAllCharacterAssets'>>()
  const { store, editor, compliance } = await start({
    validateAllCharacterAssets: () => all.promise,
    validateCharacterAssets: async () => ({ success: true, compliance: { 'a.png': { status: 'active' } } }),
  })
  store.updateCharacter('c', { characterImages: ['a.png', 'b.png'] })
  const work = compliance.validateAllCharacterAssets()
  await compliance.validateCharacterAsset(editor.owner!, 'a.png')
  const refused = { status: 'failed' as const, assetId: 'asset-b', errorMessage: '疑似真人' }
  const complianceByCharacter = { c: { 'a.png': refused, 'b.png': refused } }
  all.resolve({ success: true, complianceByCharacter, characterCount: 1, totalImages: 2, errors: [] })
  await work
  // The late answer refuses both pictures, but a.png has been checked since that request went out
  // and keeps its newer status. b.png has not, and takes the refusal.
  expect(store.characters[0]?.assetCompliance).toEqual({ 'a.png': { status: 'active' }, 'b.png': refused })
})

it('a check of all pictures that fails while another work is open names its own', async () => {
  const answer = deferred<AnswerOf<'validateAllCharacterAssets'>>()
  const { store, compliance } = await start({ validateAllCharacterAssets: () => answer.promise })
  store.updateCharacter('c', { characterImages: ['a.png'] })
  // Noted before the switch, since `currentProject` is another one when the failure arrives.
  const { title } = store.currentProject!
  const work = compliance.validateAllCharacterAssets()
  await store.openProject('p2')
  answer.resolve({ success: false, error: '余额不足' })
  await work
  await nextTick()
  expect(document.body.textContent).toContain(`《${title}》余额不足`)
})

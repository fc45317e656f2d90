import { libraryOf, startStore } from '@renderer/testing/store-fixture'
import { normalizePropItems } from '@shared/props/normalize'
import { BUILT_IN_VISUAL_STYLE_PRESETS } from '@shared/visual-style/built-in-presets'
import { canvasImageStyles } from '@shared/visual-style/canvas-styles'
import { applyVisualStylePreset } from '@shared/visual-style/profile-changes'
import { expect, it } from 'vitest'
import { settle, useFakeClock } from '../testing'

useFakeClock()

it('puts a new character first, once, and changes only what it is told to', async () => {
  const { store } = await startStore()
  store.createCharacter({ id: 'a', name: '林晚', role: '主角', tags: [{ label: '冷静' }] })
  store.createCharacter()
  expect(store.createCharacter({ id: ' a ', name: '冒名' })).toBe('a')
  store.updateCharacter('a', { name: '  ', role: '', tags: [], chapterTitles: ['一', ' 一 ', ''] })
  expect(store.characters).toMatchObject([
    { name: '新角色 2', assetCode: 'CHAR-02', role: '待设定', sortOrder: -1 },
    { name: '林晚', role: '', tags: [{ label: '冷静' }], chapterTitles: ['一'], sortOrder: 0 },
  ])
  store.saveCharacterForm('a', { name: '林晚', role: '信使', tags: [] })
  expect(store.characters[1]).toMatchObject({ name: '林晚', role: '信使', tags: [] })
  store.updateCharacter('a', { sourceEvidence: [{ chapterTitle: '一', snippet: '林晚上了船。' }] })
  expect(store.saveCharacterForm('a', { name: '林晚秋', tags: [] })).toBe('林晚')
  expect(store.characters[1]).toMatchObject({ name: '林晚秋', tags: [{ label: '别名：林晚' }], formerNames: ['林晚'] })
})

it('saves no change of a character whose caller saves it', async () => {
  const { store, host } = await startStore()
  const id = store.createCharacter()
  await settle()
  host.api.saveWorkspace.mockClear()
  store.updateCharacter(id, { characterImages: ['assets/a.png'] }, { persist: false, syncWorkspace: false })
  expect([store.deleteCharacters(['nobody']), store.clearCharacterDescriptions(['nobody'])]).toEqual([0, 0])
  await settle()
  expect(host.api.saveWorkspace).not.toHaveBeenCalled()
  expect(store.getCharacterImagesInProject('p1', id)).toEqual(['assets/a.png'])
})

it('deletes with a character or an organization all that hangs on it, and tells the cloud', async () => {
  const { store, host } = await startStore(libraryOf(0))
  for (const id of ['a', 'b', 'c']) store.createCharacter({ id })
  store.createCharacterRelationship({ fromCharacterId: 'b', toCharacterId: 'a' })
  store.createCharacterRelationship({ fromCharacterId: 'b', toCharacterId: 'c' })
  const [kept, dissolved] = [store.createOrganization(), store.createOrganization()]
  store.createOrganizationMembership({ characterId: 'a', organizationId: kept })
  store.createOrganizationMembership({ characterId: 'b', organizationId: kept })
  store.createOrganizationMembership({ characterId: 'b', organizationId: dissolved })
  const propItems = normalizePropItems([{ id: 'ring', name: '铜铃', characterIds: ['a', 'b'] }], store.characters)
  store.updateCurrentWorkspace((held) => ({ ...held, propItems }))

  expect(store.deleteCharacters([' a ', 'nobody'])).toBe(1)
  store.deleteOrganization(dissolved)
  store.updateVisualStyleProfile(null)
  await settle()

  const { __explicitCloudDeletes: deletions, workspaces } = host.storage.payload
  expect(deletions?.map(({ entityType }) => entityType).join(' ')).toBe(
    'character character_relationship organization_membership organization organization_membership visual_style_profile',
  )
  expect(workspaces.p1).toMatchObject({
    characterRelationships: [{ toCharacterId: 'c' }],
    organizations: [{ id: kept, sortOrder: 0 }],
    organizationMemberships: [{ characterId: 'b', organizationId: kept }],
    propItems: [{ characterId: 'b', characterIds: ['b'] }],
  })
})

it('holds an intensity between 0 and 100, and keeps it over what is no number', async () => {
  const { store } = await startStore()
  for (const intensity of [Number.NaN, 72.5, -3, 150]) store.createCharacterRelationship({ intensity })
  store.updateCharacterRelationship(store.characterRelationships[0]!.id, { intensity: Number.NaN })
  expect(store.characterRelationships.map(({ intensity }) => intensity)).toEqual([100, 0, 72.5, 50])
})

it('takes the style of character pictures over into the first visual style profile', async () => {
  const { store } = await startStore()
  const style = canvasImageStyles.at(-1)!
  store.chooseCharacterCanvasStyle(style)
  expect(store.characterCanvasStyleOf()).toEqual(style)
  const profile = applyVisualStylePreset(null, BUILT_IN_VISUAL_STYLE_PRESETS[0]!.id)
  store.updateVisualStyleProfile(profile)
  expect([store.visualStyleProfile?.characterCanvasStyle, store.characterCanvasStyleOf()]).toEqual([style, style])
  store.updateVisualStyleProfile(null)
  expect(store.characterCanvasStyleOf()).not.toEqual(style)
})

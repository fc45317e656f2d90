import { randomUUID } from 'node:crypto'
import { formatCharacterDossier } from '@shared/characters/dossier'
import type { AssetEntityType, AssetMutation, AssetMutationPayload } from '@shared/mutations/types'
import { aChapter, aCharacter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { applyWorkspaceMutationBatch, type BatchOptions } from '../mutations/apply-batch'
import { openSeededWorkspace } from '../testing'
import { readAssetSha } from './fingerprint'
import { pendingAssetKeys } from './pending'

async function openProject() {
  const hero = aCharacter({
    id: 'hero',
    appearanceDescription: '作者写的',
    englishName: 'Lin',
    tags: [{ label: '别名:晚晚' }, { label: '角色形态:animal' }],
  })
  const workspace = await openSeededWorkspace(
    aPayload({
      chapters: ['第1章', '第2章', '第3章'].map((title, at) => aChapter({ id: `c${at}`, title })),
      characters: [hero],
      sceneLocations: [{ id: 'hall', name: '前厅' }],
      propItems: [{ id: 'letter', name: '旧信', aliases: ['信'] }],
    }),
  )
  const db = await workspace.store.ensureWorkspaceDb()
  function write(
    entityType: AssetEntityType,
    entityId: string,
    card: Partial<AssetMutationPayload>,
    options?: BatchOptions,
  ) {
    const payload = {
      name: '林晚',
      evidence: [],
      chapterTitles: [],
      ...card,
    }
    const mutation: AssetMutation = {
      schemaVersion: 1,
      mutationId: randomUUID(),
      projectId: 'p1',
      entityType,
      entityId,
      op: 'upsert',
      payload,
      jobId: 'job',
      createdAt: '',
    }
    applyWorkspaceMutationBatch(db, [mutation], options)
  }
  return { ...workspace, db, write, project: async () => (await workspace.stored()).workspaces.p1! }
}

it("adds a card to the author's texts; only a repair by the same job clears", async () => {
  const { db, write, project } = await openProject()
  const card = {
    role: '侦探',
    appearanceDescription: '',
    tags: ['角色形态:human'],
    profile: { firstSeenTitle: '第1章' },
  }
  write('character', 'hero', card)
  write('character', 'hero', { profile: { firstSeenTitle: '', chapterTitles: [] } })
  expect((await project()).characters[0]).toMatchObject({
    role: '侦探',
    appearanceDescription: '作者写的',
    englishName: 'Lin',
    firstSeenTitle: '第1章',
    tags: [{ label: '别名:晚晚' }, { label: '角色形态:animal' }],
  })

  const repairBy = (jobId: string) => ({
    assetRepairBaselines: new Map([
      ['character:hero', { sha: readAssetSha(db, 'character', 'p1', 'hero'), jobId, adoptUnowned: false }],
    ]),
  })
  expect(() => write('character', 'hero', card, repairBy('another'))).toThrow('目标资产不属于当前任务')
  write('character', 'hero', card, repairBy('job'))
  expect((await project()).characters[0]?.appearanceDescription).toBe('')
})

it('completes a dossier with what later chapters tell, and replaces nothing', async () => {
  const { write, project } = await openProject()
  const dossier = (role: string, appearance?: string) => ({ description: formatCharacterDossier({ role, appearance }) })
  write('character', 'hero', dossier('丐帮帮主'))
  write('character', 'hero', dossier('南院大王', '浓眉大眼'))
  write('character', 'hero', { description: '' })
  expect((await project()).characters[0]?.description).toBe(dossier('丐帮帮主', '浓眉大眼').description)
})

it('adds the chapters and passages of a card to those already known, and the first is the first', async () => {
  const { write, project } = await openProject()
  const found = (chapterTitle: string) => ({ chapterId: '', chapterOrder: 0, chapterTitle, quote: '她来了' })
  const profileOf = (title: string) => ({
    sourceEvidence: [{ chapterTitle: title, snippet: '她来了' }],
    firstSeenTitle: title,
    chapterTitles: [title],
  })
  for (const title of ['第2章', '第1章', '第2章']) {
    write('character', 'hero', { profile: profileOf(title) })
    write('prop_item', 'letter', { name: '旧信', evidence: [found(title)], chapterTitles: [title] })
  }
  const known = { firstSeenTitle: '第1章', chapterTitles: ['第2章', '第1章'] }
  const passages = [{ chapterTitle: '第2章' }, { chapterTitle: '第1章' }]
  const { characters, propItems } = await project()
  expect(characters).toMatchObject([{ ...known, sourceEvidence: passages }])
  const titledChapters = [
    { title: '第2章', chapterId: 'c1' },
    { title: '第1章', chapterId: 'c0' },
  ]
  expect(propItems).toMatchObject([{ ...known, evidence: passages, titledChapters }])
})

it('repairs a card only as it was found, whatever pictures it has got since', async () => {
  const { db, write } = await openProject()
  const sha = readAssetSha(db, 'character', 'p1', 'hero')
  const repair = () =>
    write(
      'character',
      'hero',
      {},
      { assetRepairBaselines: new Map([['character:hero', { sha, jobId: 'job', adoptUnowned: true }]]) },
    )
  db.exec(`UPDATE characters SET character_images_json = '["a.png"]'`)
  expect(repair).not.toThrow()
  db.exec("UPDATE characters SET description = '改了'")
  expect(repair).toThrow('目标资产已被修改')
})

it('links scenes to the named family, which an older page cannot undo before it has seen it', async () => {
  const { db, write, load, save, project } = await openProject()
  const page = await load()
  write('scene_location', 'hall', { name: '前厅', familyName: '林宅' })
  write('scene_location', 'yard', { name: '后院', familyName: '林宅' })
  Object.assign(page.workspaces.p1!.sceneLocations[0]!, { familyId: 'stale', description: '作者改的' })
  await save(page)

  const { sceneFamilies, sceneLocations } = await project()
  const familyId = sceneFamilies.find(({ name }) => name === '林宅')?.id
  expect(sceneLocations).toMatchObject([
    { familyId, description: '作者改的' },
    { id: 'yard', familyId, familyRole: '后院' },
  ])
  expect(pendingAssetKeys(db)).toEqual(
    new Set(['scene_locations:hall', 'scene_locations:yard', `scene_families:${familyId}`]),
  )
  await save(await load())
  expect(pendingAssetKeys(db).size).toBe(0)
})

it('leaves a scene in a family that the author has shaped', async () => {
  const { db, write, project } = await openProject()
  db.exec("UPDATE scene_families SET shared_visual_rules = '青砖'")
  write('scene_location', 'hall', { name: '前厅', familyName: '林宅' })
  expect((await project()).sceneLocations[0]?.familyId).toBe('family-hall')
})

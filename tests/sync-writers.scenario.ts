import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { aPicture, ONE_OF_EACH, pngDataUrl } from '@main/assets/testing'
import { CLOUD_IMAGE_PROVIDER } from '@shared/settings/cloud-lines'
import { aChapter, aPayload } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { differences, type Work } from './converge/records'
import { openStudio, type Studio } from './harness'
import { SILENT_MP3 } from './harness/assets'
import { command, jobInput } from './harness/decomposition'
import { openTeam, shareWork, TEAM_MEMBERS } from './harness/team'
import { waitFor, waitUntil } from './waits'

const WORK: Work = { projectId: 'p1', ownerType: 'personal' }
const { projectId } = WORK
const BODY = `<p>${'林晚沿着堤岸往前走。'.repeat(8)}</p>`

const picture = async (colour: string) => pngDataUrl(await aPicture(colour, 64, 64))

/** What the host writes without a save of the page, and where the second studio must find it. */
const WRITERS: { find: string; write: (studio: Studio) => Promise<{ success: boolean }> }[] = [
  {
    find: "SELECT id FROM characters WHERE character_images_json <> '[]'",
    write: async (studio) =>
      studio.call('saveCharacterAssetImage', { projectId, characterId: 'character', dataUrl: await picture('red') }),
  },
  {
    find: "SELECT id FROM scene_locations WHERE color_palette_images_json <> '[]'",
    write: (studio) =>
      studio.call('generateImage', {
        projectId,
        settings: { imageProvider: CLOUD_IMAGE_PROVIDER },
        prompt: '雾港的颜色',
        paletteOf: { entityType: 'scene_location', entityId: 'scene' },
      }),
  },
  {
    find: "SELECT id FROM characters WHERE voice_reference_json LIKE '%audioPath%'",
    async write(studio) {
      const path = join(studio.filesDir, '林晚.mp3')
      await writeFile(path, SILENT_MP3)
      return studio.chooseFiles([path], () =>
        studio.call('uploadCharacterVoice', { projectId, characterId: 'character' }),
      )
    },
  },
  {
    find: "SELECT id FROM story_character_state WHERE location LIKE '%码头'",
    write: (studio) => studio.call('backfillProjectState', { projectId, settings: {} }),
  },
  {
    find: "SELECT version.id FROM chapter_versions AS version JOIN chapters ON chapters.id = chapter_id WHERE chapters.content = '<p>改过了。</p>'",
    write: (studio) =>
      studio.call('commitChapterEdit', { projectId, chapterId: 'c1', oldContent: BODY, newContent: '<p>改过了。</p>' }),
  },
]

it('what any part of the host writes reaches the other machine', async () => {
  const { cloud } = await openTeam()
  const options = { cloud: { shared: true, url: cloud.url }, account: TEAM_MEMBERS[0] } as const
  const a = await openStudio({
    ...options,
    workspace: aPayload({ ...ONE_OF_EACH, chapters: [aChapter({ content: BODY })] }),
  })
  const b = await openStudio(options)
  await a.call('importLocalCloudProject', { projectId, userConfirmed: true, ownerType: 'personal' })
  const previews = await b.call('getWorkspaceCloudProjectPreviews', { ownerType: 'personal' })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  await b.call('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'personal' })
  cloud.queueReply('*', {
    json: { characters_updated: [{ character_id: '林晚', changes: { location: { to: '3号码头' } } }] },
  })

  for (const { find, write } of WRITERS) {
    expect(b.query(find)).toEqual([])
    expect(await write(a)).toMatchObject({ success: true })
    for (const studio of [a, b]) await studio.call('runWorkspaceCloudAutoSync', { reason: 'user-retry', projectId })
    expect(b.query(find), find).not.toEqual([])
  }
  expect(differences(WORK, [a, b])).toEqual([])
})

it('the cards of a finished job reach the team by themselves', async () => {
  const { addStudio } = await openTeam()
  const a = await addStudio({ workspace: aPayload({ chapters: [aChapter({ content: BODY })] }) })
  const b = await addStudio()
  await shareWork(a, [b])
  await b.call('startWorkspaceCloudRealtime', { projectId })
  const [model] = await command(a, { operation: 'models' })
  const { id: jobId } = await command(a, { operation: 'create', input: jobInput([BODY], model!) })
  await waitUntil(async () => (await command(a, { operation: 'run', jobId })).done)
  const names = (studio: Studio) => studio.query('SELECT name FROM characters')
  expect(names(a)).toEqual([{ name: '示例人物' }])
  await waitFor(() => expect(names(b)).toEqual(names(a)))
})

import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { aCharacter, aPayload, aProject } from '@shared/testing/builders'
import { expect, it } from 'vitest'
import { type Machine, retrySync, startSharedCloud } from '../testing'

const PNG = '\x89PNG\r\n\x1a\n'
const PRIVATE = { 'reference-novels/mine.txt': '没有发表过的书', 'assets/projects/mine/covers/1.png': `${PNG}mine` }
const BORROWED = 'assets/projects/ours/covers/1.png'

function write({ dataDirectory, store }: Machine, files: Record<string, string>): void {
  // Otherwise the next save takes it for an orphan.
  store.referenceTexts.expectRecord('mine')
  for (const [path, content] of Object.entries(files)) {
    const file = join(dataDirectory, path)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, content, path.endsWith('.png') ? 'latin1' : 'utf8')
  }
}

it.each([
  ['taken', {}],
  [
    'replaced',
    { 'reference-novels/mine.txt': 'RIFF    WAVEhis', 'assets/projects/mine/covers/1.png': 'RIFF    WAVEhis' },
  ],
])('a file of one’s own that a teammate’s project names is not %s', async (_, his) => {
  const { cloud, addMachine } = await startSharedCloud()
  const a = await addMachine('甲', aPayload({ characters: [aCharacter({ id: 'hero' })] }))
  write(a, { [BORROWED]: `${PNG}ours`, ...his })
  const pictures = [BORROWED, 'assets/projects/mine/covers/1.png']
  a.db.prepare('UPDATE characters SET character_images_json = ?').run(JSON.stringify(pictures))
  a.db.prepare('UPDATE projects SET reference_works_json = ?').run('["mine"]')
  await a.channels.invoke('importLocalCloudProject', { projectId: 'p1', userConfirmed: true, ownerType: 'team' })
  const sent = cloud.requestsTo('/api/desktop/workspace-sync/assets/').length

  const b = await addMachine('乙', aPayload({}, { projects: [aProject({ id: 'mine' }), aProject({ id: 'ours' })] }))
  write(b, { [BORROWED]: `${PNG}ours`, ...PRIVATE })
  const previews = await b.channels.invoke('getWorkspaceCloudProjectPreviews', { ownerType: 'team' })
  const { cloudProjectId } = (previews.success && previews.result.projects[0]) || { cloudProjectId: '' }
  await b.channels.invoke('pullWorkspaceCloudProject', { cloudProjectId, ownerType: 'team' })
  await retrySync(b)
  await b.store.steps.beforeProjectFilesRead('p1')

  const uploads = cloud.requestsTo('/api/desktop/workspace-sync/assets/').slice(sent)
  expect(uploads.filter(({ path }) => path.endsWith('sign-upload'))).toEqual([])
  for (const [path, content] of Object.entries(PRIVATE)) {
    expect(readFileSync(join(b.dataDirectory, path), path.endsWith('.png') ? 'latin1' : 'utf8')).toBe(content)
  }
  const [hero] = (await b.stored()).workspaces.p1!.characters
  expect(hero!.characterImages).toEqual([BORROWED, 'assets/projects/p1/covers/1.png'])
})

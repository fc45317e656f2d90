/*
 * Checks the knowledge members against a fake backend that maps addresses to answers and records
 * what was sent. The cases cover how two lists of skills are merged, how a lost file stops an
 * import, and how answers about Feishu are read. Where nothing should be sent, the record of
 * requests is compared as well.
 */
import { expect, test } from 'vitest'
import { withBackend } from './testing'

const SKILLS = '/api/vq-web/skills'

test('what runs now overlays the skills of a project, except for the versions of its own', async () => {
  // 'own' names no scope and is expected to count as the project's; 'on' is builtin. That
  // difference decides whose version wins below.
  const skills = [
    { id: 'own', title: '自带', contentVersion: '2', status: 'draft' },
    { skillId: 'on', metadata: { version: '3' }, scope: 'builtin', status: 'draft', enabled: true },
  ]
  const runtime = [
    { id: 'own', version: '9', scope: 'builtin', family: 'f' },
    { id: 'on', version: '4' },
    { id: 'new' },
    {},
  ]
  const { api, sent } = withBackend({ [SKILLS]: { skills, storyboardOptionsContract: 'c' } })
  // A blank project id gives an empty success without a request, which the single recorded path
  // below confirms.
  expect(await api.scanProjectSkills?.(' ')).toMatchObject({ success: true, skills: [] })
  // The empty object matches any entry, so this asks only that there are two skills.
  expect(await api.scanProjectSkills?.('p')).toMatchObject({
    storyboardOptionsContract: 'c',
    skills: [{ id: 'own' }, {}],
  })
  expect(sent.map(({ path }) => path)).toEqual([`${SKILLS}?projectId=p`])

  // Handed out one for each request: first the project's skills, then what runs now.
  const answers = [{ skills }, { skills: runtime, warning: '旧' }]
  const merging = withBackend({
    get [SKILLS]() {
      return answers.shift()
    },
  })
  // 'own' keeps its version 2 and its scope but gains the family, while 'on' goes from version 3
  // to 4. 'new' is added, and the entry without an id disappears.
  expect(await merging.api.scanProjectSkills?.('p')).toMatchObject({
    warning: '旧',
    skills: [
      { id: 'own', name: '自带', version: '2', scope: 'project', enabled: false, family: 'f' },
      { id: 'on', version: '4', scope: 'builtin', enabled: true },
      { id: 'new' },
    ],
    cloudSkills: [],
  })
})

test('books whose file is gone are not imported in part', async () => {
  const { api, sent } = withBackend({})
  // Nothing was staged under this handle, so the call has to fail before any request.
  const filePaths = ['web-file://web-file-99']
  expect(await api.importReferenceNovelBatch?.({ filePaths })).toEqual({
    success: false,
    canceled: false,
    error: '选中的文件已经失效，请清空后重新选择。',
  })
  expect(sent).toEqual([])
})

const PUBLISH = '/api/desktop/feishu/publishing/publish'
const IMPORT = '/api/desktop/feishu/assets/import'
const order = { projectId: 'p', sourceUrl: 'link' }

test('a publication to Feishu that has failed is no success', async () => {
  // The failed job must still reach the page beside the error; a refusal without a job gives the
  // error alone.
  const job = { id: '1', status: 'failed', stage: '', errorMessage: '表已满' }
  const { api } = withBackend({ [PUBLISH]: { success: false, result: job, error: '表已满' } })
  expect(await api.publishFeishuGraphAssets?.(order)).toEqual({ success: false, result: job, error: '表已满' })
  const refusing = withBackend({ [PUBLISH]: { success: false, error: '未连接' } })
  expect(await refusing.api.publishFeishuGraphAssets?.(order)).toEqual({ success: false, error: '未连接' })
})

test('the counts of a Feishu import are numbers, and one that is none fails it', async () => {
  const none = { rows: 0, created: 0, updated: 0, images: 0, skippedImages: 0, failedImages: 0 }
  // A numeric text becomes a number, '12' to 12, and a negative count becomes 0. Missing tables
  // and counters are filled with zeros.
  const tables = { character: { rows: '12', created: -1 } }
  const { api } = withBackend({ [IMPORT]: { success: true, summary: { tables, removedProps: '2' } } })
  expect(await api.importFeishuAssets?.(order)).toMatchObject({
    success: true,
    summary: {
      removedProps: 2,
      removedScenes: 0,
      tables: { character: { ...none, rows: 12 }, scene: none, prop: none },
      unmatchedRows: [],
      deletedRows: [],
      warnings: [],
    },
  })
  // A blank text is no number and must not pass for 0, so the whole import is reported as failed.
  const broken = withBackend({ [IMPORT]: { summary: { tables: { prop: { rows: ' ' } } } } })
  expect(await broken.api.importFeishuAssets?.(order)).toEqual({
    success: false,
    error: 'Feishu asset import returned an invalid table counter',
  })
})

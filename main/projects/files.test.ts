import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { writeFiles } from '@main/skills/testing'
import { openDatabase } from '@main/support/sqlite'
import { temporaryDirectory } from '@main/support/testing'
import {
  canvasMigrationPrefix,
  stableVqCanvasLegacyUserId,
  stableVqCanvasUserId,
  vqCanvasImportSegment,
} from '@shared/canvas/scope-storage'
import { sha256Hex } from '@shared/text/sha256'
import { describe, expect, test } from 'vitest'
import { type AssetCopy, copyProjectLocalAssets } from './copy-assets'
import { deleteProjectLocalAssets } from './delete-assets'
import { projectLocalAssetOperations } from './operations'
import { filesUnder } from './testing'

const json = JSON.stringify

function userData(files: Record<string, string> = {}) {
  const root = writeFiles(temporaryDirectory(), files)
  return { root, dataDir: join(root, 'data') }
}

function runSql(file: string, sql: string): void {
  mkdirSync(dirname(file), { recursive: true })
  openDatabase(file).exec(sql).close()
}

describe('removing files', () => {
  test('finds canvas data of chapters that only the canvas still knows', async () => {
    const { root, dataDir } = userData()
    const canvas = join(dataDir, 'tidewren-canvas')
    const movedUser = (projectId: string) => stableVqCanvasUserId('/elsewhere', { projectId })
    const canvasFiles = (projectId: string) => {
      const user = stableVqCanvasUserId(canvas, { projectId })
      const legacyUser = (chapterId: string) => stableVqCanvasLegacyUserId(canvas, { projectId, chapterId })
      return {
        [`tansy-canvas/episodes/${projectId}/c1/a.png`]: 'x',
        [`tansy-canvas/runtime/outputs/${projectId}/a.png`]: 'x',
        [`tansy-canvas/projects/${projectId}.tansycanvas`]: json({ projectId }),
        [`tidewren-canvas/imports/${projectId}/a.png`]: 'x',
        [`tidewren-canvas/outputs/${projectId}/a.png`]: 'x',
        [`tidewren-canvas/project-scopes/${legacyUser('c2')}.json`]: json({ projectId, chapterId: 'c2' }),
        [`tidewren-canvas/users/${legacyUser('c1')}/a`]: 'x',
        [`tidewren-canvas/users/${legacyUser('c2')}/a`]: 'x',
        [`tidewren-canvas/project-scopes/${movedUser(projectId)}.json`]: json({
          projectId,
          chapterId: 'c1',
          mediaTasks: sha256Hex(projectId),
        }),
        [`tidewren-canvas/users/${movedUser(projectId)}/a`]: 'x',
        [`tidewren-canvas/vq-media-tasks/${sha256Hex(projectId)}/a`]: 'x',
        [`tidewren-canvas/users/${user}/library/.workflow-1`]: `/vq-canvas-imports/${projectId}/a.png`,
        [`tidewren-canvas/users/${canvasMigrationPrefix(user)}1/user/a`]: 'x',
        [`tidewren-canvas/vq-media-tasks/${sha256Hex(join(canvas, 'users', user, 'library'))}/a`]: 'x',
      }
    }
    writeFiles(join(root, 'data'), { ...canvasFiles('p1'), ...canvasFiles('p2') })
    await deleteProjectLocalAssets({ dataDir, projectId: 'p1', chapterIds: [] })
    expect(filesUnder(dataDir)).toEqual(canvasFiles('p2'))
  })

  const used = String.raw`\/VQ-CANVAS-IMPORTS\/P1\/a.png`
  test.each<[string, { files?: Record<string, string>; sql?: string; others?: string[] }, boolean[]]>([
    ['nobody else', {}, [false, false]],
    ['a project whose id differs in case', { others: ['p1'] }, [false, true]],
    ['a recovery file', { files: { 'tidewren-canvas/users/u/library/.workflow-a/b': used } }, [false, true]],
    ['a legacy document', { files: { 'tansy-canvas/projects/a.tansycanvas': `"${used}"` } }, [false, true]],
    ['a library row', { sql: `CREATE TABLE flows (body); INSERT INTO flows VALUES ('${used}')` }, [false, true]],
    ['who knows: a broken document', { files: { 'tansy-canvas/projects/a.tansycanvas': '{' } }, [true, true]],
  ])('imported pictures used by %s', async (_, { files = {}, sql, others }, staying) => {
    const { dataDir } = userData()
    const pictures = [vqCanvasImportSegment('P1', 'project'), 'P1'].map(
      (name) => `tidewren-canvas/imports/${name}/a.png`,
    )
    writeFiles(dataDir, { ...files, ...Object.fromEntries(pictures.map((path) => [path, 'x'])) })
    if (sql) runSql(join(dataDir, 'tidewren-canvas/library/workflows.db'), sql)
    await deleteProjectLocalAssets({ dataDir, projectId: 'P1', chapterIds: [], protectedProjectIds: others })
    expect(pictures.map((path) => existsSync(join(dataDir, path)))).toEqual(staying)
  })

  test('shared files lose the entries of the project; broken and unconcerned ones stay as they are', async () => {
    const other = { note: 'p1', path: 'x/p1/y' }
    const untouched = {
      'tansy-canvas/user/.output_index.json': '{"p1": ',
      'tansy-canvas/user/.gen_seq_state.json': '{ "p2": 1 }',
    }
    const { dataDir } = userData()
    writeFiles(dataDir, {
      ...untouched,
      'tansy-canvas/user/story-workspace.json': json({ localProjectId: 'p1' }),
      'workspace.json': json({
        selectedProjectId: 'p1',
        projects: [{ id: 'p1' }, { id: 'p2', ...other }],
        workspaces: { p1: {}, p2: other },
        entries: [{ project_id: 'p1' }, { projectId: 'p3', ...other }, { id: 'p1' }, 'a\\p1\\b', 'a/p12/b', null, 0],
      }),
    })
    await deleteProjectLocalAssets({ dataDir, projectId: 'p1', chapterIds: [], protectedProjectIds: ['p2'] })
    expect(filesUnder(dataDir)).toEqual({
      ...untouched,
      'tansy-canvas/user/story-workspace.json': '{}',
      'workspace.json': json({
        projects: [{ id: 'p2', ...other }],
        workspaces: { p2: other },
        entries: [{ projectId: 'p3', ...other }, {}, 'a/p12/b', null, 0],
      }),
    })
  })

  test('task outputs go only when they are finished, unshared and inside their folder', async () => {
    const kept = { 'jimeng-local/outputs/b/1.png': 'x', 'elsewhere/1.png': 'x' }
    const { root, dataDir } = userData({ ...kept, 'jimeng-local/outputs/a/1.png': 'x' })
    const outputs = join(root, 'jimeng-local/outputs')
    const change = (sql: string) => runSql(join(root, 'jimeng-local/tasks.sqlite'), sql)
    const remove = () => projectLocalAssetOperations.removeFiles({ dataDir, projectId: 'p1', chapterIds: [] })
    change(`CREATE TABLE jimeng_local_tasks (project_id TEXT, output_dir TEXT, status TEXT);
      INSERT INTO jimeng_local_tasks VALUES ('p1', '${outputs}/a', 'queued'), (NULL, '${outputs}/a', 'done'),
        ('p1', '${outputs}', 'done'), ('p1', '${root}/elsewhere', 'done'), ('p2', '${outputs}/b', 'done')`)

    await expect(remove()).rejects.toThrow('该项目仍有即梦任务运行')
    change("UPDATE jimeng_local_tasks SET status = 'done'")
    await expect(remove()).rejects.toThrow('即梦输出目录由多个项目共用')
    change('DELETE FROM jimeng_local_tasks WHERE project_id IS NULL')
    await remove()
    expect(filesUnder(root)).toEqual(kept)
  })
})

describe('copying files', () => {
  function source(more: Record<string, string> = {}) {
    const { dataDir } = userData()
    const folder = writeFiles(join(dataDir, 'assets/projects'), {
      'a/characters/hero/1.png': 'hero',
      'a/characters/stray/1.png': 'stray',
      'a/covers/hero/1.png': 'cover',
      ...more,
    })
    const copy = (entityIds?: [string, string][], more: Partial<AssetCopy> = {}) =>
      copyProjectLocalAssets({ dataDir, fromProjectId: 'a', projectId: 'b', entityIds, ...more })
    return { folder, target: join(folder, 'b'), copy }
  }

  test('with new ids the entity folders are renamed, and an existing target is left as it was', async () => {
    const { target, copy } = source()
    const copied = { 'characters/new/1.png': 'hero', 'characters/stray/1.png': 'stray', 'covers/hero/1.png': 'cover' }
    expect(await copy([['hero', 'new']])).toEqual({ copied: true })
    expect(filesUnder(target)).toEqual(copied)
    await expect(copy([['hero', 'other']])).rejects.toThrow('目标作品已有资源目录')
    expect(filesUnder(target)).toEqual(copied)
  })

  test('a new project gets the skills that the author has written, also without any assets', async () => {
    const { folder, copy } = source()
    const skills = writeFiles(join(folder, '../../../project-skills'), {
      'a/mine/SKILL.md': 'rules',
      'c/own/SKILL.md': 'more',
    })
    symlinkSync(temporaryDirectory(), join(skills, 'a/linked'))
    await copy()
    await copy(undefined, { fromProjectId: 'c', projectId: 'd' })
    await copy(undefined, { fromProjectId: 'c', joins: true })
    expect([filesUnder(join(skills, 'b')), filesUnder(join(skills, 'd'))]).toEqual([
      { 'mine/SKILL.md': 'rules' },
      { 'own/SKILL.md': 'more' },
    ])
  })

  test('files that join others overwrite nothing, and one whose name is taken gets another', async () => {
    const { target, copy } = source({ 'b/characters/new/1.png': 'mine', 'b/covers/hero/1.png': 'cover' })
    const beside = `characters/new/1-${sha256Hex('hero').slice(0, 16)}.png`
    const join = () => copy([['hero', 'new']], { joins: true })
    const renamed = [['assets/projects/a/characters/hero/1.png', `assets/projects/b/${beside}`]]
    expect([await join(), await join()]).toEqual(Array(2).fill({ copied: true, renamed }))
    expect(filesUnder(target)).toEqual({
      'characters/new/1.png': 'mine',
      [beside]: 'hero',
      'characters/stray/1.png': 'stray',
      'covers/hero/1.png': 'cover',
    })
  })

  test('a copy that is refused, fails or has no source leaves no folder', async () => {
    const { folder, target, copy } = source()
    expect(await copy([['hero', 'new']], { fromProjectId: 'none' })).toEqual({ copied: false })
    await expect(copy([['hero', '../../a']])).rejects.toThrow('复制作品的资源标识无效')
    symlinkSync(temporaryDirectory(), join(folder, 'a/scenes'))
    await expect(copy([['hero', 'new']])).rejects.toThrow('源作品资源目录无效')
    expect(existsSync(target)).toBe(false)
  })
})

import { join, resolve } from 'node:path'
import { writeFileAtomic } from '@main/support/atomic-file'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it } from 'vitest'
import { chooseUserDataPlace } from './user-data'

it('takes a named directory, trimmed and made absolute', () => {
  const env = { PLOTVANE_USER_DATA_DIR: ' books/mine ' }
  expect(chooseUserDataPlace({ env, platform: 'linux', installed: false, driveRoot: '/' })).toEqual({
    userDataDir: resolve('books/mine'),
    appDataDir: resolve('books'),
  })
})

it.each([
  [true, [], 'PlotVaneData'],
  [false, [], 'plotvane'],
  [true, ['plotvane/data/workspace.db', 'PlotVaneData/data/workspace.db'], 'plotvane'],
  [true, ['PlotVaneData'], 'plotvane'],
])('on Windows, installed: %s, with the files %j, it is %s', async (installed, files, expected) => {
  const root = temporaryDirectory()
  for (const file of files) await writeFileAtomic(join(root, file), '')
  const { userDataDir } = chooseUserDataPlace({ env: { APPDATA: root }, platform: 'win32', installed, driveRoot: root })
  expect(userDataDir).toBe(join(root, expected))
})

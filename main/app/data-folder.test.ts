import { chmodSync, mkdirSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, it, vi } from 'vitest'
import { assertLinksWork, prepareDataFolder } from './data-folder'

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>()
  return { ...fs, symlinkSync: vi.fn(fs.symlinkSync) }
})

it.skipIf(process.platform === 'win32')('closes the books to other users, in a folder that the author made', () => {
  const folder = temporaryDirectory()
  chmodSync(folder, 0o755)
  for (const name of ['data', 'local-cloud', 'letters']) mkdirSync(join(folder, name), { mode: 0o755 })
  writeFileSync(join(folder, 'credential.key'), '', { mode: 0o644 })
  prepareDataFolder(folder)
  const modes = readdirSync(folder).map((name) => [name, statSync(join(folder, name)).mode & 0o777])
  expect(Object.fromEntries(modes)).toEqual({
    backups: 0o700,
    'credential.key': 0o600,
    data: 0o700,
    letters: 0o755,
    'local-cloud': 0o700,
    logs: 0o700,
  })
  expect(statSync(folder).mode & 0o777).toBe(0o755)
})

it.skipIf(process.platform === 'win32')('opens the books though the backups lie on a disk that is away', () => {
  const folder = temporaryDirectory()
  symlinkSync(join(folder, 'unplugged', 'backups'), join(folder, 'backups'))
  prepareDataFolder(folder)
  expect(readdirSync(folder).sort()).toEqual(['backups', 'data', 'logs'])
})

it('tells in Chinese of a folder that cannot be written', () => {
  const file = join(temporaryDirectory(), 'file')
  writeFileSync(file, '')
  expect(() => prepareDataFolder(join(file, 'books'))).toThrow('数据目录是只读的，或无法写入')
})

it.skipIf(process.platform === 'win32')('names a disk on which the browser cannot lock its profile', () => {
  const folder = temporaryDirectory()
  assertLinksWork(folder)
  expect(readdirSync(folder)).toEqual([])
  vi.mocked(symlinkSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('operation not permitted'), { code: 'EPERM' })
  })
  expect(() => assertLinksWork(folder)).toThrow('不支持符号链接')
})

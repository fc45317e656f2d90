import { randomBytes } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { exportProjectArchive } from '@main/archives/export'
import { aFullBook } from '@main/archives/testing'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import type { WorkspacePayload } from '@shared/workspace/types'
import { withStudio } from '../harness/studio'
import { createLibrary, openStore, writeLibrary } from './library'
import type { Figure } from './table'
import { sideBySide, timed } from './timing'

const ROUNDS = 11
const FILE_MIB = 4

async function measureExportTime(): Promise<Figure> {
  const root = await mkdtemp(join(tmpdir(), 'plotvane-bench-'))
  const open = async (name: string, library: WorkspacePayload) => {
    await writeLibrary(join(root, name), library)
    return openStore(join(root, name)).store
  }
  const many = await open('many', createLibrary())
  const one = await open('one', createLargeWorkspace({ books: 1, chaptersPerBook: 200 }))
  const request = { projectId: 'book-0', filePath: join(root, 'book.pvan') }
  const { signal } = new AbortController()
  try {
    const times = await sideBySide(ROUNDS, {
      reference: () =>
        timed(() => exportProjectArchive({ workspace: one, acceptMissing: async () => {} }, request, signal)),
      measured: () =>
        timed(() => exportProjectArchive({ workspace: many, acceptMissing: async () => {} }, request, signal)),
    })
    return { name: 'Host exports one book of 50', ...times, against: 'in a library of one', atMost: 2 }
  } finally {
    await Promise.all([many.close(), one.close()])
    await rm(root, { recursive: true })
  }
}

/** In MiB, as Linux has counted it for the host's process. The files are noise, which packs as badly as pictures. */
function peakMemoryWith(mebibytes: number): Promise<number> {
  function prepare(userDataDir: string): void {
    const folder = join(userDataDir, 'data/assets/projects/p1/misc')
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, '0'), randomBytes(FILE_MIB * 2 ** 20))
    for (let index = 1; index < mebibytes / FILE_MIB; index++) linkSync(join(folder, '0'), join(folder, String(index)))
  }
  return withStudio({ workspace: aFullBook(), prepare }, async (studio) => {
    const filePath = join(studio.filesDir, 'book.pvan')
    const [exported] = await Promise.all([
      studio.call('exportProjectArchive', { projectId: 'p1' }),
      studio.choosePath(filePath),
    ])
    const answer = exported.success ? await studio.call('importProjectArchive', { filePath }) : exported
    if (!answer.success) throw new Error(answer.error)
    return Number(/VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${studio.hostPid}/status`, 'utf8'))?.[1]) / 1024
  })
}

export async function measureArchives(): Promise<Figure[]> {
  const time = await measureExportTime()
  if (process.platform !== 'linux') return [time]
  const memory = { reference: await peakMemoryWith(128), value: await peakMemoryWith(1024), unit: 'MiB' }
  return [
    time,
    { name: 'Peak memory over export and import of 1 GiB', ...memory, against: 'with 128 MiB', atMost: 1.5 },
  ]
}

import { execFile } from 'node:child_process'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { leftTemporaryFolders } from '@desktop/system/left-folders'
import { writeJobFile } from './job-files'

const PREFIX = 'vq-managed-codex-'
/** Names the data folder of the studio that made the job. */
const OWNER_FILE = 'studio'

export async function createJobFolder(userDataDir: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), PREFIX))
  await writeJobFile(join(folder, OWNER_FILE), userDataDir)
  return folder
}

export const removeJobFolder = (folder: string) =>
  rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})

/** An agent leads a process group of its own, and its command line names the job folder. */
async function endAgents(folders: readonly string[]): Promise<void> {
  if (process.platform === 'win32') return
  const { stdout } = await promisify(execFile)('ps', ['-eww', '-o', 'pgid=,args='], { maxBuffer: 2 ** 26 })
  for (const line of stdout.split('\n')) {
    if (!folders.some((folder) => line.includes(` --output-last-message ${folder}/`))) continue
    try {
      process.kill(-Number.parseInt(line, 10), 'SIGKILL')
    } catch {} // It has ended by itself.
  }
}

/** A host that was killed leaves its agents at work and their folders behind. Before the first run of this one. */
export async function removeAbandonedJobs(userDataDir: string): Promise<void> {
  const folders = await leftTemporaryFolders(new RegExp(`^${PREFIX}`))
  const owners = await Promise.all(folders.map((folder) => readFile(join(folder, OWNER_FILE), 'utf8').catch(() => '')))
  const abandoned = folders.filter((_, index) => owners[index] === userDataDir)
  if (abandoned.length === 0) return
  await endAgents(abandoned).catch(() => {})
  await Promise.all(abandoned.map(removeJobFolder))
}

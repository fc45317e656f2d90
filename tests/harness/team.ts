import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { type LocalCloud, type LocalCloudOptions, startLocalCloud } from '@local-cloud/start'
import { builtPath } from '@main/support/installation'
import { temporaryDirectory } from '@main/support/testing'
import type { CloudOwnerType } from '@shared/cloud/project-sync'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { button, shown } from './home'
import { openStudio, type Studio } from './index'
import type { SharedCloud, StudioOptions } from './studio'

export const TEAM_MEMBERS = ['作者甲', '作者乙', '作者丙'].map((username) => ({
  username,
  password: 'scenario-password',
}))

/** The next member's studio, or one more of a member who is named. All members of a cloud belong to the same teams. */
type AddStudio = (options?: Omit<StudioOptions, 'cloud'>) => Promise<Studio>

function studiosOf(cloud: SharedCloud): AddStudio {
  let members = 0
  return (options) => {
    const account = options?.account ?? TEAM_MEMBERS[members++]
    if (!account) throw new Error(`A team has ${TEAM_MEMBERS.length} members`)
    return openStudio({ ...options, cloud, account })
  }
}

/** A cloud in this process, with its faults and records, and studios that share it. It goes when the test ends. */
export async function openTeam(
  options?: LocalCloudOptions,
): Promise<{ cloud: LocalCloud; dataDir: string; addStudio: AddStudio }> {
  const dataDir = temporaryDirectory()
  const cloud = await startLocalCloud({ dataDir, ...options })
  onTestFinished(() => cloud.stop())
  return { cloud, dataDir, addStudio: studiosOf({ shared: true, url: cloud.url }) }
}

/** Ends the hosts of those who work in browsers, as a crash would. `pid` is the process of the cloud. */
export function killWebHosts(pid = process.pid): void {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ')
  const isHost = (child: string) => readFileSync(`/proc/${child}/cmdline`, 'utf8').startsWith('网页版')
  for (const child of children.filter(isHost)) process.kill(Number(child), 'SIGKILL')
}

/** A cloud of its own process, which can be killed hard and comes back at the same address with the same data. */
export class CloudProcess implements SharedCloud {
  readonly shared = true
  url = ''
  #child: ChildProcess | undefined

  constructor(readonly dataDir: string) {}

  async start(): Promise<void> {
    const child = spawn(process.execPath, [builtPath('host', 'local-cloud.js'), '--data-dir', this.dataDir], {
      stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
    })
    this.#child = child
    const [line]: string[] = await Promise.race([
      once(createInterface(child.stdout!), 'line'),
      once(child, 'exit').then(() => Promise.reject(new Error('The cloud did not start'))),
    ])
    this.url = line!.slice(line!.lastIndexOf('http'))
  }

  killWebHosts(): void {
    if (this.#child?.pid) killWebHosts(this.#child.pid)
  }

  async kill(): Promise<void> {
    const child = this.#child
    this.#child = undefined
    if (!child || child.exitCode !== null) return
    const ended = once(child, 'exit')
    child.kill('SIGKILL')
    await ended
  }
}

/** Like `openTeam`, with a cloud that a test can kill. */
export async function openTeamWithCloudProcess(): Promise<{ cloud: CloudProcess; addStudio: AddStudio }> {
  const dataDir = temporaryDirectory()
  const cloud = new CloudProcess(dataDir)
  onTestFinished(() => cloud.kill())
  await cloud.start()
  return { cloud, addStudio: studiosOf(cloud) }
}

/** From the chapter studio of a work that the team shares. */
export async function publishEpisodes(page: Page): Promise<void> {
  await button(page, '更新全部团队版').click()
  await button(page, '确认更新团队版').click()
  await shown(page, '团队版已更新，并与云端核对一致')
  await button(page, '完成').click()
}

/** The first studio puts its work into the cloud, and the others open it. */
export async function shareWork(
  owner: Studio,
  others: readonly Studio[],
  ownerType: CloudOwnerType = 'team',
  projectId = 'p1',
): Promise<string> {
  const imported = await owner.call('importLocalCloudProject', { projectId, userConfirmed: true, ownerType })
  if (!imported.success) throw new Error(imported.error)
  const { cloudProjectId = '' } = imported.result.import
  for (const studio of others) {
    const opened = await studio.call('pullWorkspaceCloudProject', { cloudProjectId, ownerType })
    if (!opened.success) throw new Error(opened.error)
  }
  return cloudProjectId
}

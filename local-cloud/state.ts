import { randomBytes, randomUUID } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { unlessMissing } from '@main/support/missing'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { isRecord, parseJson } from '@shared/values'
import type { CanvasUpload } from './canvas/media'
import type { SharedBook } from './deconstruction/book'
import type { ImageTask } from './images/task'
import type { VideoTask } from './video-tasks/task'
import type { VideoRecords } from './videos/records'

export interface Account {
  id: string
  name: string
  salt: string
  passwordHash: string
}

/** Holds no token: a pair is signed anew from these fields whenever it is needed. */
export interface DeviceSession {
  id: string
  accountId: string
  deviceId: string
  /** Counts the refreshes. */
  generation: number
  issuedAt: number
  /** The refresh that made this generation, so that its repetition gets the same pair. */
  operationId?: string
  /** Access tokens of earlier generations are refused. */
  oldestAccessGeneration: number
}

export interface CloudState {
  instanceId: string
  signingKey: string
  port?: number
  accounts: Account[]
  sessions: DeviceSession[]
  imageTasks?: ImageTask[]
  /** The newest first. */
  videoTasks?: VideoTask[]
  canvasUploads?: CanvasUpload[]
  videos?: VideoRecords
  sharedBooks?: SharedBook[]
}

export interface StateStore {
  state: CloudState
  save(): Promise<void>
  /** Resolves when no write is under way. */
  settled(): Promise<void>
}

function freshState(): CloudState {
  return { instanceId: randomUUID(), signingKey: randomBytes(32).toString('hex'), accounts: [], sessions: [] }
}

function isCloudState(value: unknown): value is CloudState {
  return (
    isRecord(value) && typeof value.signingKey === 'string' && [value.accounts, value.sessions].every(Array.isArray)
  )
}

/** Written after it, with the same content. The works of the browser edition are found by the ids of the accounts. */
const copyOf = (file: string) => `${file}.copy`

async function readState(file: string): Promise<CloudState> {
  const texts = await Promise.all([file, copyOf(file)].map((path) => unlessMissing(readFile(path, 'utf8'))))
  const stored = texts.map((text) => parseJson(text)).find(isCloudState)
  if (stored) return stored
  if (texts.every((text) => text === undefined)) return freshState()
  throw new Error(
    `本地云的账号文件已损坏：${file}。把它和旁边的 .copy 文件移走后重新启动并登录，本机作品不受影响；网页版和团队云的个人作品属于原来的账号，请保留移走的文件。`,
  )
}

/** Without a directory the state lives in memory only. */
export async function openState(dataDir?: string): Promise<StateStore> {
  if (!dataDir) return { state: freshState(), save: async () => {}, settled: async () => {} }
  await mkdir(dataDir, { recursive: true, mode: 0o700 })
  const file = join(dataDir, 'state.json')
  const state = await readState(file)
  async function write(): Promise<void> {
    const text = JSON.stringify(state, null, 2)
    for (const path of [file, copyOf(file)]) await writePrivateFile(path, text)
  }
  const queue = createKeyedSerialQueue()
  return { state, save: () => queue.run(file, write), settled: queue.settled }
}

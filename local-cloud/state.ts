import { randomBytes, randomUUID } from 'node:crypto'
import { readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { writePrivateFile } from '@main/support/atomic-file'
import { fileKey } from '@main/support/file-identity'
import { assertInPlace } from '@main/support/kept-database'
import { unlessMissing } from '@main/support/missing'
import { ensurePrivateFolder } from '@main/support/private-folder'
import { createKeyedSerialQueue } from '@shared/async/serial-queue'
import { asRecord, isRecord, parseJson } from '@shared/values'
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

interface CloudState {
  instanceId: string
  signingKey: string
  /** Where this state lay when it was last opened. */
  folder?: string
  /** The port of its own. Stored sessions and the drafts in browsers belong to it. */
  port?: number
  /** Where it has served while another program had that port. Browsers may hold drafts for these, too. */
  otherPorts?: number[]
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
  /** Tells the folder from its copies. */
  folderKey: string
  /** Writes nothing when nothing has changed. */
  save(): Promise<void>
  /** Resolves when no write is under way. From then on the folder may be another cloud's, and nothing more is written. */
  release(): Promise<void>
}

function freshState(): CloudState {
  return { instanceId: randomUUID(), signingKey: randomBytes(32).toString('hex'), accounts: [], sessions: [] }
}

function isCloudState(value: unknown): value is CloudState {
  return (
    isRecord(value) && typeof value.signingKey === 'string' && [value.accounts, value.sessions].every(Array.isArray)
  )
}

const STATE_FILE = 'state.json'

/** Written after it, with the same content. The works of the browser edition are found by the ids of the accounts. */
const copyOf = (file: string) => `${file}.copy`

const readTexts = (file: string) =>
  Promise.all([file, copyOf(file)].map((path) => unlessMissing(readFile(path, 'utf8'))))

function parseState(file: string, texts: (string | undefined)[]): CloudState {
  const stored = texts.map((text) => parseJson(text)).find(isCloudState)
  if (stored) return stored
  if (texts.every((text) => text === undefined)) return freshState()
  throw new Error(
    `本地云的账号文件已损坏：${file}。把它和旁边的 .copy 文件移走后重新启动并登录，本机作品不受影响；网页版和团队云的个人作品属于原来的账号，请保留移走的文件。`,
  )
}

const keyOfFolder = async (folder: string) => fileKey(folder, await stat(folder, { bigint: true }))

/** A copy of a folder that is still there must not pass for it: it gets an address and a name of its own. */
async function settleIn(state: CloudState, folder: string, folderKey: string): Promise<CloudState> {
  const { folder: earlier, instanceId } = state
  if (earlier === folder) return state
  const isCopy =
    earlier !== undefined &&
    (await keyOfFolder(earlier).catch(() => folderKey)) !== folderKey &&
    (await readTexts(join(earlier, STATE_FILE))).some((text) => asRecord(parseJson(text)).instanceId === instanceId)
  const { port, otherPorts, ...rest } = state
  return isCopy ? { ...rest, instanceId: randomUUID(), folder } : { ...state, folder }
}

/** Without a directory the state lives in memory only. */
export async function openState(dataDir?: string): Promise<StateStore> {
  if (!dataDir) return { state: freshState(), folderKey: '', save: async () => {}, release: async () => {} }
  ensurePrivateFolder(dataDir)
  const file = join(dataDir, STATE_FILE)
  const folderKey = await keyOfFolder(dataDir)
  let written = await readTexts(file)
  const state = await settleIn(parseState(file, written), await realpath(dataDir), folderKey)
  let isReleased = false
  async function write(): Promise<void> {
    if (isReleased) return
    const text = JSON.stringify(state, null, 2)
    if (written.every((stored) => stored === text)) return
    assertInPlace(dirname(file))
    for (const path of [file, copyOf(file)]) await writePrivateFile(path, text)
    written = [text]
  }
  const queue = createKeyedSerialQueue()
  async function release(): Promise<void> {
    await queue.settled()
    isReleased = true
  }
  return { state, folderKey, save: () => queue.run(file, write), release }
}

// The session on disk: a primary file, a backup and a sign-out marker. Every write takes a higher revision and a
// reader takes the highest, so no crash, torn file or stale copy brings back an older or a signed-out session.
// A session belongs to the folder that it was saved in: to the cloud, two machines with one session are one device.
import { mkdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { CredentialCipher } from '@desktop/types'
import { syncDirectory, writePrivateFile } from '@main/support/atomic-file'
import { folderKey } from '@main/support/file-identity'
import { normalizeSessionActiveScope } from '@shared/cloud/scope'
import { isLoopbackUrl } from '@shared/cloud/service-url'
import type { ActiveScope, CloudUser } from '@shared/cloud/types'
import { asRecord, asText, errorCode, isRecord, parseJson, type UnknownRecord } from '@shared/values'
import { cloudError, isSignOut, type SignOutReason, STORAGE_FAILURES, type StorageFailure } from '../errors'
import {
  isCloudUser,
  readLogin,
  resolveDuskmereCloudBaseUrl,
  type StoredSession,
  toPublicSession,
} from './stored-session'

const AUTH_STORAGE_VERSION = 2

export const SESSION_FILES = {
  primary: 'cloud-session.json',
  backup: 'cloud-session.backup.json',
  marker: 'cloud-session.logout.json',
  teams: 'cloud-teams.json',
} as const

export interface SessionFilesOptions {
  directory: string
  credentials: CredentialCipher
  defaultBaseUrl: string
  /** The default cloud is the local one that was started with the studio. */
  hasOwnCloud?: boolean
}

type StorageState =
  { session: StoredSession; reason: 'unknown' } | { session: null; reason: SignOutReason | StorageFailure }

interface Candidate {
  text: string
  revision: number
  session: StoredSession
  /** The file holds its tokens in the clear, names no folder, or has an address that is not canonical. */
  outdated: boolean
}

interface Marker {
  revision: number
  reason: SignOutReason
}

const revisionOf = (value: unknown) =>
  typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : 0

async function readIfPresent(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8')
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined
    throw error
  }
}

/** Its operations must not overlap; the session store runs them one at a time. */
export class SessionFiles {
  private readonly primary: string
  private readonly backup: string
  private readonly marker: string
  private readonly teams: string

  constructor(private readonly options: SessionFilesOptions) {
    this.primary = join(options.directory, SESSION_FILES.primary)
    this.backup = join(options.directory, SESSION_FILES.backup)
    this.marker = join(options.directory, SESSION_FILES.marker)
    this.teams = join(options.directory, SESSION_FILES.teams)
  }

  async read(): Promise<StorageState> {
    const marker = await this.readMarker()
    if (typeof marker === 'string') return { session: null, reason: marker }
    const files = await Promise.all([this.readCandidate(this.primary), this.readCandidate(this.backup)])
    const [newest] = files
      .filter((file) => typeof file !== 'string')
      .filter(({ revision }) => !marker || revision > marker.revision)
      .sort((a, b) => b.revision - a.revision)
    if (!newest) {
      const failure = STORAGE_FAILURES.find((reason) => files.includes(reason))
      return { session: null, reason: marker?.reason ?? failure ?? 'storage-missing' }
    }
    // A repair that fails is tried again at the next read.
    if (newest.outdated) await this.write(newest.session).catch(() => {})
    else if (newest !== files[0]) await writePrivateFile(this.primary, newest.text).catch(() => {})
    return { session: newest.session, reason: 'unknown' }
  }

  /** Whom the newest file names, also when its tokens cannot be read, as after the restore of a backup. */
  async readLastUser(): Promise<CloudUser | undefined> {
    const texts = await Promise.all(
      [this.primary, this.backup].map((path) => readIfPresent(path).catch(() => undefined)),
    )
    return texts.map((text) => asRecord(parseJson(text)).user).find(isCloudUser)
  }

  /** By account, the team in which it has worked last. That is no secret, and outlives the session. */
  async readTeams(): Promise<Partial<Record<string, ActiveScope>>> {
    return asRecord(parseJson(await readIfPresent(this.teams).catch(() => undefined))) as Record<string, ActiveScope>
  }

  async write(session: StoredSession): Promise<void> {
    const encryptedTokens = await this.encryptTokens(session)
    const { activeOrganizationId, activeTeamId, ...account } = toPublicSession(session)
    await mkdir(this.options.directory, { recursive: true })
    const folder = await folderKey(this.options.directory)
    const envelope = { version: AUTH_STORAGE_VERSION, revision: await this.nextRevision(), folder, ...account }
    const text = JSON.stringify({ ...envelope, activeOrganizationId, activeTeamId, encryptedTokens }, null, 2)
    // In this order a crash at any point leaves the whole old state or the whole new one.
    await writePrivateFile(this.backup, text)
    await rm(this.marker, { force: true })
    await writePrivateFile(this.primary, text)
    const teams = { ...(await this.readTeams()), [account.user.id]: { activeOrganizationId, activeTeamId } }
    await writePrivateFile(this.teams, JSON.stringify(teams)).catch(() => {})
  }

  async signOut(reason: SignOutReason): Promise<void> {
    await writePrivateFile(this.marker, JSON.stringify({ version: 1, revision: await this.nextRevision(), reason }))
    await rm(this.primary, { force: true })
    await rm(this.backup, { force: true })
    await syncDirectory(this.options.directory)
  }

  /** A file counts even while its tokens cannot be decrypted: it may become readable again. */
  private async nextRevision(): Promise<number> {
    const read = (path: string) => readIfPresent(path).catch(() => undefined)
    const texts = await Promise.all([this.primary, this.backup, this.marker].map(read))
    return 1 + Math.max(...texts.map((text) => revisionOf(asRecord(parseJson(text)).revision)))
  }

  private async readMarker(): Promise<Marker | StorageFailure | undefined> {
    const text = await readIfPresent(this.marker).catch(() => null)
    if (text === undefined) return undefined
    if (text === null) return 'storage-read-failed'
    const value = parseJson(text)
    if (value === undefined) return 'storage-invalid'
    const { version, revision, reason } = asRecord(value)
    if (version !== 1 || !isSignOut(reason) || revision !== revisionOf(revision)) return 'storage-read-failed'
    return { revision: revisionOf(revision), reason }
  }

  private async readCandidate(path: string): Promise<Candidate | StorageFailure> {
    const text = await readIfPresent(path).catch(() => null)
    if (text === undefined) return 'storage-missing'
    if (text === null) return 'storage-read-failed'
    const file = parseJson(text)
    if (!isRecord(file)) return 'storage-invalid'
    // A copy of the data folder signs in as a device of its own.
    if (file.folder && file.folder !== (await folderKey(this.options.directory))) return 'storage-missing'
    const isEnvelope = file.version === AUTH_STORAGE_VERSION && Boolean(file.encryptedTokens)
    const secrets = isEnvelope
      ? await this.decryptTokens(asText(file.encryptedTokens))
      : { accessToken: file.accessToken, refreshToken: file.refreshToken }
    if (typeof secrets === 'string') return secrets
    const session = this.toSession(file, secrets)
    if (!session) return 'storage-invalid'
    const outdated = !isEnvelope || !file.folder || file.cloudBaseUrl !== session.cloudBaseUrl
    return { text, revision: isEnvelope ? revisionOf(file.revision) : 0, session, outdated }
  }

  private toSession(file: UnknownRecord, secrets: UnknownRecord): StoredSession | undefined {
    const login = readLogin({ ...file, accessToken: secrets.accessToken, refreshToken: secrets.refreshToken })
    const deviceId = asText(file.deviceId)
    if (!login || !deviceId) return undefined
    try {
      return normalizeSessionActiveScope({
        cloudBaseUrl: this.addressOf(file),
        deviceId,
        ...login,
        pendingRefreshOperationId: asText(secrets.pendingRefreshOperationId) || undefined,
        activeOrganizationId: asText(file.activeOrganizationId) || null,
        activeTeamId: asText(file.activeTeamId) || null,
      })
    } catch {
      // The file names an address that no token may be sent to.
      return undefined
    }
  }

  /** The local cloud moves when its port is taken or its data is lost. Whoever has the old port must get no token. */
  private addressOf(file: UnknownRecord): string {
    const { defaultBaseUrl, hasOwnCloud } = this.options
    const stored = resolveDuskmereCloudBaseUrl(asText(file.cloudBaseUrl), defaultBaseUrl)
    return hasOwnCloud && isLoopbackUrl(stored) ? resolveDuskmereCloudBaseUrl('', defaultBaseUrl) : stored
  }

  private async decryptTokens(encrypted: string): Promise<UnknownRecord | StorageFailure> {
    const { credentials } = this.options
    if (!(await credentials.keyStorage().catch(() => undefined))) return 'encryption-unavailable'
    const secrets = parseJson(await credentials.decrypt(encrypted).catch(() => undefined))
    return secrets === undefined ? 'decrypt-failed' : asRecord(secrets)
  }

  private async encryptTokens({
    accessToken,
    refreshToken,
    pendingRefreshOperationId,
  }: StoredSession): Promise<string> {
    try {
      return await this.options.credentials.encrypt(
        JSON.stringify({ accessToken, refreshToken, pendingRefreshOperationId }),
      )
    } catch (cause) {
      throw cloudError('无法安全保存登录状态：系统加密暂时不可用。', {
        code: 'AUTH_SESSION_STORAGE_UNAVAILABLE',
        cause,
      })
    }
  }
}

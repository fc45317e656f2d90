import { randomBytes, randomUUID, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import type { CloudMembership } from '@shared/cloud/types'
import { createGuessLimit } from './guesses'
import { Refusal } from './http'
import type { Account, DeviceSession, StateStore } from './state'
import { signToken, type TokenClaims, verifyToken } from './tokens'

const REFRESH_TOKEN_SECONDS = 365 * 24 * 3600

/** Every account belongs to the same two teams, so that a change of team can be tried. */
export const MEMBERSHIPS = [
  { teamId: 'team-novel', teamName: '小说组' },
  { teamId: 'team-drama', teamName: '短剧组' },
].map((team) => ({
  organizationId: 'org-local',
  organizationName: '本地工作室',
  ...team,
  role: 'owner',
  roleNormalized: 'owner',
})) satisfies CloudMembership[]

/** It also names a folder. */
const ACCOUNT_ID = /^user-[0-9a-f-]{36}$/

const deriveKey = promisify<string, string, number, Buffer>(scrypt)
const hashPassword = (password: string, salt: string) => deriveKey(password, salt, 32)
async function newPassword(password: string): Promise<Pick<Account, 'salt' | 'passwordHash'>> {
  const salt = randomBytes(16).toString('hex')
  return { salt, passwordHash: (await hashPassword(password, salt)).toString('hex') }
}

const nowInSeconds = () => Math.floor(Date.now() / 1000)
const rejection = (message: string, authCode: string) => new Refusal(401, message, { authCode })

export function describeAccount({ id, name }: Account) {
  return { user: { id, name, displayName: name }, memberships: MEMBERSHIPS }
}

interface SignInRights {
  /** The request comes from the system user to whom this cloud belongs. */
  mayRegister: boolean
  /** The system user whose program asks, where the system tells. */
  peerUser: number | undefined
  setsPassword?: boolean
  /** Whoever mistypes his name would find an empty shelf. */
  asksBeforeNew?: boolean
  /** What the account was called by a cloud that is lost. */
  formerId?: string
}

export class Accounts {
  readonly #guesses = createGuessLimit()
  /** The next sign-in under one of these names makes the account, unless whoever mistyped it finds his own before. */
  readonly #announced = new Set<string>()

  constructor(
    private readonly store: StateStore,
    private readonly accessTokenSeconds: number,
  ) {}

  private get state() {
    return this.store.state
  }

  /** The account behind a name and a password. Its first use makes the account, for those who may. */
  async verify(name: string, password: string, rights: SignInRights): Promise<Account> {
    const { mayRegister, peerUser, setsPassword, asksBeforeNew, formerId } = rights
    const known = this.state.accounts.find((entry) => entry.name === name)
    if ((!known || setsPassword) && !mayRegister) {
      const place = '请打开启动本地云时“网页版：”后面的完整网址，在那里登录'
      throw new Refusal(403, known ? `要重设密码，${place}` : `没有名为“${name}”的账号。要新建账号，${place}`)
    }
    const isStranger = !known && !formerId && this.state.accounts.length > 0
    if (isStranger && asksBeforeNew && !this.#announced.has(name)) {
      this.#announced.add(name)
      throw new Refusal(409, `本机没有“${name}”这个账号。再按一次登录就新建。`)
    }
    if (known && asksBeforeNew) this.#announced.clear()
    if (known && setsPassword) {
      Object.assign(known, await newPassword(password))
      await this.store.save()
    }
    const account = known ?? (await this.register(name, password, formerId))
    const guesser = `${peerUser} ${account.id}`
    // Who may set a new password has no need to guess the old one.
    if (!mayRegister) this.#guesses.begin(guesser)
    const hash = await hashPassword(password, account.salt)
    if (!timingSafeEqual(hash, Buffer.from(account.passwordHash, 'hex'))) throw new Refusal(403, '账号或密码不正确')
    this.#guesses.proveRight(guesser)
    return account
  }

  async signIn(name: string, password: string, deviceId: string, rights: SignInRights) {
    return this.openSession(await this.verify(name, password, rights), deviceId)
  }

  /** For a device of the cloud's own, whose author it has verified already. The session before this one ends. */
  async renewDevice(account: Account, deviceId: string) {
    this.state.sessions = this.state.sessions.filter((session) => session.deviceId !== deviceId)
    return this.openSession(account, deviceId)
  }

  private async openSession({ id: accountId }: Account, deviceId: string) {
    const session: DeviceSession = {
      id: randomUUID(),
      accountId,
      deviceId,
      generation: 0,
      issuedAt: nowInSeconds(),
      oldestAccessGeneration: 0,
    }
    this.state.sessions.push(session)
    await this.store.save()
    return this.loginAnswer(session)
  }

  async refresh(refreshToken: string, deviceId: string, operationId: string) {
    const claims = verifyToken(refreshToken, 'refresh', this.state.signingKey)
    if (!claims) throw rejection('刷新令牌无效或已过期', 'DESKTOP_AUTH_INVALID_REFRESH')
    const session = this.sessionOf(claims)
    if (!session) throw rejection('该设备的登录已被撤销', 'DESKTOP_AUTH_SESSION_REVOKED')
    if (session.deviceId !== deviceId) throw rejection('刷新令牌不属于该设备', 'DESKTOP_AUTH_DEVICE_MISMATCH')
    if (claims.generation === session.generation) {
      Object.assign(session, { generation: session.generation + 1, issuedAt: nowInSeconds(), operationId })
    } else if (claims.generation !== session.generation - 1 || operationId !== session.operationId) {
      throw rejection('刷新令牌已被使用', 'DESKTOP_AUTH_REFRESH_OPERATION_CONFLICT')
    }
    await this.store.save()
    return this.loginAnswer(session)
  }

  async signOut(refreshToken: string): Promise<void> {
    const claims = verifyToken(refreshToken, 'refresh', this.state.signingKey)
    this.state.sessions = this.state.sessions.filter(({ id }) => id !== claims?.sessionId)
    await this.store.save()
  }

  authenticate(authorization = ''): Account {
    const claims = verifyToken(authorization.replace(/^Bearer /, ''), 'access', this.state.signingKey)
    const session = claims && this.sessionOf(claims)
    if (!session || claims.generation < session.oldestAccessGeneration) throw new Refusal(401, '访问令牌无效或已过期')
    return this.accountOf(session)
  }

  find(accountId: string): Account | undefined {
    return this.state.accounts.find(({ id }) => id === accountId)
  }

  /** Every client has to refresh before its next request is served. */
  expireAccessTokens(): Promise<void> {
    for (const session of this.state.sessions) session.oldestAccessGeneration = session.generation + 1
    return this.store.save()
  }

  /** Every client has to sign in again. */
  revokeSessions(): Promise<void> {
    this.state.sessions = []
    return this.store.save()
  }

  private async register(name: string, password: string, formerId = ''): Promise<Account> {
    const secret = await newPassword(password)
    const madeMeanwhile = this.state.accounts.find((entry) => entry.name === name)
    if (madeMeanwhile) return madeMeanwhile
    const isFree = ACCOUNT_ID.test(formerId) && !this.find(formerId)
    const account = { id: isFree ? formerId : `user-${randomUUID()}`, name, ...secret }
    this.state.accounts.push(account)
    return account
  }

  private sessionOf({ sessionId }: TokenClaims): DeviceSession | undefined {
    return this.state.sessions.find(({ id }) => id === sessionId)
  }

  private accountOf({ accountId }: DeviceSession): Account {
    const account = this.find(accountId)
    if (!account) throw rejection('账号已不存在', 'DESKTOP_AUTH_ACCOUNT_DISABLED')
    return account
  }

  private loginAnswer(session: DeviceSession) {
    const { id: sessionId, generation, issuedAt } = session
    const sign = (use: TokenClaims['use'], exp: number) =>
      signToken({ use, sessionId, generation, exp }, this.state.signingKey)
    const accessExpiry = issuedAt + this.accessTokenSeconds
    const refreshExpiry = issuedAt + REFRESH_TOKEN_SECONDS
    return {
      ...describeAccount(this.accountOf(session)),
      tokens: {
        accessToken: sign('access', accessExpiry),
        refreshToken: sign('refresh', refreshExpiry),
        accessExpiresAt: new Date(accessExpiry * 1000).toISOString(),
        refreshExpiresAt: new Date(refreshExpiry * 1000).toISOString(),
      },
    }
  }
}

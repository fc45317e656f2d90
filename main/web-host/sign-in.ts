import type { CredentialCipher } from '@desktop/types'
import { SessionFiles } from '@main/cloud/session/files'
import { buildSessionFromLogin, readLoginAnswer } from '@main/cloud/session/stored-session'

interface WebSignIn {
  directory: string
  credentials: CredentialCipher
  cloudUrl: string
  deviceId: string
  /** What the cloud answers to a sign-in. */
  login: unknown
}

/** The author has signed in at the cloud, in a browser. The host takes that over as a device of its own. */
export async function adoptWebSignIn({ login, cloudUrl, deviceId, ...options }: WebSignIn): Promise<void> {
  const files = new SessionFiles({ ...options, defaultBaseUrl: cloudUrl, hasOwnCloud: true })
  const answer = readLoginAnswer(login)
  if (!answer) throw new Error('本地云返回的登录信息不完整')
  const team = (await files.readTeams())[answer.user.id] ?? (await files.read()).session
  await files.write(buildSessionFromLogin(cloudUrl, deviceId, answer, team))
}

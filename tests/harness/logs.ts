import { existsSync, readFileSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { RecordedRequest } from '@local-cloud/recorder'
import type { LocalCloud } from '@local-cloud/start'
import { sanitizeLog } from '@shared/logging/redact'
import type { Studio } from './studio'

const SECRET_NAME = /authorization|cookie|password|secret|signature|token|api-?key/i
/** Anything shorter may be a word that a log has for another reason. */
const SHORTEST_SECRET = 12
const STARTUP_LOG = 'plotvane-startup.log'
const WEB_HOSTS_FOLDER = 'web'

/** A header holds its secret after a scheme, a cookie after a name. */
function secretsOf({ headers, query, body }: RecordedRequest): string[] {
  return [...Object.entries(headers), ...query, ...Object.entries(body)]
    .filter(([name]) => SECRET_NAME.test(name))
    .flatMap(([, value]) => (typeof value === 'string' ? value.split(/[\s;=]+/) : []))
    .filter((secret) => secret.length >= SHORTEST_SECRET)
}

type Log = [place: string, text: string]

async function readLogs(userDataDir: string): Promise<Log[]> {
  const folder = join(userDataDir, 'logs')
  const names = existsSync(folder) ? await readdir(folder) : []
  return Promise.all(names.map(async (name): Promise<Log> => [name, await readFile(join(folder, name), 'utf8')]))
}

/** Each of those who work in browsers has a data folder of their own. */
async function webDataDirs(cloudDataDir: string): Promise<string[]> {
  const folder = join(cloudDataDir, WEB_HOSTS_FOLDER)
  return (await readdir(folder)).map((name) => join(folder, name))
}

/**
 * The lines of all logs that hold a secret which the cloud was sent, or anything else that looks like one. `cloud` runs in
 * this process; `dataDir` is where it keeps those who work in browsers.
 */
export async function findLoggedSecrets(
  cloud: Pick<LocalCloud, 'requestsTo'>,
  studios: readonly Studio[],
  dataDir?: string,
): Promise<string[]> {
  const secrets = [...new Set(cloud.requestsTo('/').flatMap(secretsOf))]
  const folders = [...studios.map(({ userDataDir }) => userDataDir), ...(dataDir ? await webDataDirs(dataDir) : [])]
  const logs = [
    ...(await Promise.all(folders.map(readLogs))).flat(),
    ...studios.flatMap((studio): Log[] => [
      [STARTUP_LOG, readFileSync(join(dirname(studio.userDataDir), STARTUP_LOG), 'utf8')],
      ['output', studio.output],
      ['page', studio.pageErrors.join('\n')],
      ['calls', studio.query('SELECT * FROM ai_runs').flatMap(Object.values).join('\n')],
    ]),
  ]
  const isTelling = (line: string) =>
    secrets.some((secret) => line.includes(secret)) || sanitizeLog(line, Number.POSITIVE_INFINITY) !== line
  return logs.flatMap(([place, text]) =>
    text
      .split('\n')
      .filter(isTelling)
      .map((line) => `${place}: ${line.slice(0, 500)}`),
  )
}

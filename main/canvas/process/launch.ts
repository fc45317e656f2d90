import { canvasScopeKey } from '@shared/canvas/scope'
import type { VqCanvasSession } from '@shared/canvas/session'
import type { CanvasCommand } from './child-process'
import type { CanvasBackendOptions, CanvasBackendStart } from './options'
import type { BackendReady } from './ready'

/** What a runtime needs to start and to reach the network. The host's other variables may be keys. */
const INHERITED = new Set(
  [
    ['PATH', 'PATHEXT', 'COMSPEC', 'SYSTEMROOT', 'SYSTEMDRIVE', 'WINDIR'],
    ['TEMP', 'TMP', 'TMPDIR'],
    ['HOME', 'HOMEDRIVE', 'HOMEPATH', 'USERPROFILE', 'APPDATA', 'LOCALAPPDATA', 'PROGRAMDATA'],
    ['LANG', 'LANGUAGE', 'LC_ALL', 'LC_CTYPE', 'TZ'],
    ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'],
  ].flat(),
)

function safeParentEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => INHERITED.has(name.toUpperCase())))
}

const LOOPBACK = '127.0.0.1'

const originAt = (port: number) => `http://${LOOPBACK}:${port}`

export function backendCommand(
  { command, args = [], cwd, env }: CanvasBackendOptions,
  { request, token, sessionId }: CanvasBackendStart,
  prepared?: NodeJS.ProcessEnv,
): CanvasCommand {
  return {
    command,
    args: [...args, `--host=${LOOPBACK}`, '--port=0', '--embedded', `--session-id=${sessionId}`],
    cwd,
    env: {
      ...safeParentEnvironment(process.env),
      ...env,
      ...prepared,
      TIDEWREN_CANVAS_EMBEDDED: '1',
      TIDEWREN_CANVAS_BIND_HOST: LOOPBACK,
      TIDEWREN_CANVAS_PORT: '0',
      TIDEWREN_CANVAS_LOCAL_TOKEN: token,
      TIDEWREN_CANVAS_SESSION_ID: sessionId,
      TIDEWREN_CANVAS_SCOPE: canvasScopeKey(request.scope),
    },
  }
}

export function describeSession(
  { request, sessionId }: CanvasBackendStart,
  { port, version }: BackendReady,
  startedAt: Date,
): VqCanvasSession {
  return {
    sessionId,
    scope: request.scope,
    baseUrl: originAt(port),
    backendVersion: version,
    state: 'running',
    mode: request.mode,
    startedAt: startedAt.toISOString(),
  }
}

/** The main port first. */
export function requestOrigins({ port, workPort, mediaPort }: BackendReady): string[] {
  return [port, workPort, mediaPort].filter((value) => value !== undefined).map(originAt)
}

import { join } from 'node:path'
import { isProjectId } from '@shared/projects/id'

/** What the host tells the backend when it starts it. */
export interface BackendSettings {
  host: string
  port: number
  frontendRoot: string
  sessionId: string
  /** Opens this backend. */
  localToken: string
  gatewayUrl: string
  /** Opens the host's gateway. Nothing but the gateway may learn it. */
  gatewayToken: string
  projectId: string
  /** The project's own folder: its boards, images and speech. */
  libraryDir: string
  /** Where the host puts the project's videos, by chapter. */
  outputsDir: string
  versions: { component: string; studio: string }
  libtvExecutable: string
}

type Environment = Record<string, string | undefined>

/** The launcher's arguments, `--name=value` each. */
export function readBackendSettings(args: readonly string[], env: Environment): BackendSettings {
  const argument = (name: string) => args.find((arg) => arg.startsWith(`--${name}=`))?.slice(name.length + 3)
  function required(name: string, value = env[name]): string {
    if (!value?.trim()) throw new Error(`砚舟画布 没有收到 ${name}`)
    return value.trim()
  }
  const projectId = required('TIDEWREN_VQ_PROJECT_ID')
  if (!isProjectId(projectId)) throw new Error('砚舟画布 的项目标识无效')
  return {
    host: required('--host', argument('host')),
    port: Number(argument('port') ?? 0),
    frontendRoot: required('--frontend-root', argument('frontend-root')),
    sessionId: required('--session-id', argument('session-id')),
    localToken: required('TIDEWREN_CANVAS_LOCAL_TOKEN'),
    gatewayUrl: required('VQ_CANVAS_CLOUD_GATEWAY_URL'),
    gatewayToken: required('VQ_CANVAS_CLOUD_GATEWAY_TOKEN'),
    projectId,
    libraryDir: required('WRENTIDE_LIBRARY_DIR'),
    outputsDir: join(required('WRENTIDE_DATA_DIR'), 'outputs', projectId),
    versions: {
      component: env.TIDEWREN_PRODUCT_VERSION?.trim() || '2.0.7',
      studio: env.VQ_CANVAS_CLIENT_VERSION?.trim() ?? '',
    },
    libtvExecutable: env.LIBTV_CLI_EXECUTABLE?.trim() ?? '',
  }
}

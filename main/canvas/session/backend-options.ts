import { logError } from '@main/support/log-error'
import { isCanvasDevelopmentMode, type VqCanvasPaths } from '../component/layout'
import type { CanvasHostOptions } from '../process/options'

/** How the component's backend is started. */
export function canvasBackendOptions(
  paths: VqCanvasPaths,
  env: NodeJS.ProcessEnv,
): Pick<CanvasHostOptions, 'backend' | 'onBackendStderr'> {
  const isDevelopment = isCanvasDevelopmentMode()
  return {
    backend: {
      command: paths.node,
      args: [
        paths.launcher,
        `--component-root=${paths.root}`,
        `--server-entry=${paths.serverEntry}`,
        `--frontend-root=${paths.frontend}`,
      ],
      cwd: paths.root,
      env: {
        ...(isDevelopment && { VQ_CANVAS_MAC_DEV: '1', NODE_ENV: 'development' }),
        ...(paths.libtvCli && { LIBTV_CLI_EXECUTABLE: paths.libtvCli }),
      },
      expectedVersion: env.TIDEWREN_CANVAS_VERSION?.trim() || undefined,
    },
    onBackendStderr: isDevelopment ? (text) => logError('[砚舟画布 macOS dev backend]', text.trimEnd()) : undefined,
  }
}

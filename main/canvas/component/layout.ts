// Where the files of the canvas component lie. Nothing here fails: what is missing shows in the component check.
import { statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { canvasPath } from '@main/projects/places'
import { applicationPath, isInstalled, resourcePath } from '@main/support/installation'

const COMPONENT = 'tidewren-canvas'

export interface VqCanvasPaths {
  root: string
  frontend: string
  backend: string
  serverEntry: string
  /** This and the media tools are files, or bare names that are looked up on the search path. */
  node: string
  ffmpeg: string
  ffprobe: string
  /** Empty when there is none. */
  libtvCli: string
  launcher: string
  buildManifest: string
  releaseManifest: string
  /** The users' libraries, scope files and outputs. */
  data: string
  logs: string
}

export interface CanvasMachine {
  platform: NodeJS.Platform
  arch: string
  packaged: boolean
  /** False asks for the files of a release on macOS too. */
  development?: boolean
}

export const thisMachine = (): CanvasMachine => ({
  platform: process.platform,
  arch: process.arch,
  packaged: isInstalled(),
})

function isVqCanvasMacDevelopmentMode({ platform, arch, packaged, development = true }: CanvasMachine): boolean {
  return development && !packaged && platform === 'darwin' && (arch === 'arm64' || arch === 'x64')
}

/** A studio that runs from its sources takes the component as it was built there, on every system. */
export function isCanvasDevelopmentMode({ packaged, development = true } = thisMachine()): boolean {
  return development && !packaged
}

export function resolveVqCanvasRoot(env: NodeJS.ProcessEnv, machine = thisMachine()): string {
  const named = env.TIDEWREN_CANVAS_COMPONENT_DIR?.trim()
  if (named) return resolve(named)
  if (machine.packaged) return resourcePath(COMPONENT)
  if (!isVqCanvasMacDevelopmentMode(machine)) return applicationPath('.local-components', COMPONENT, 'package')
  return env.VQ_CANVAS_MAC_COMPONENT_DIR?.trim() || applicationPath('.local-components', COMPONENT, 'macos-dev')
}

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false

export function resolveVqCanvasPaths(
  userDataDir: string,
  env: NodeJS.ProcessEnv,
  machine = thisMachine(),
): VqCanvasPaths {
  const root = resolveVqCanvasRoot(env, machine)
  const isDevelopment = isCanvasDevelopmentMode(machine)
  const data = canvasPath(join(userDataDir, 'data'))

  function program(name: string, folders: string[], folderInResources: string): string | undefined {
    const file = isDevelopment ? name : `${name}.exe`
    const candidates = folders.map((folder) => join(root, folder, file))
    if (!isDevelopment) candidates.push(resourcePath(COMPONENT, folderInResources, file))
    return candidates.find(isFile)
  }
  const bareName = (name: string) => (isDevelopment ? name : `${name}.exe`)
  const mediaTool = (name: string) => program(name, ['backend/bin', 'bin'], 'bin') ?? bareName(name)
  const serverEntries = ['backend/server/index.js', 'backend/index.js', 'server/index.js'].map((file) =>
    join(root, file),
  )
  const launchers = ['launcher/embedded-server.mjs', 'backend/embedded-server.mjs'].map((file) => join(root, file))

  return {
    root,
    frontend: join(root, 'frontend'),
    backend: join(root, 'backend'),
    serverEntry: serverEntries.find(isFile) ?? join(root, 'backend/server/index.js'),
    node: env.TIDEWREN_CANVAS_NODE?.trim() || program('node', ['runtime', ''], 'runtime') || bareName('node'),
    ffmpeg: env.TIDEWREN_CANVAS_FFMPEG?.trim() || mediaTool('ffmpeg'),
    ffprobe: env.TIDEWREN_CANVAS_FFPROBE?.trim() || mediaTool('ffprobe'),
    libtvCli: env.TIDEWREN_CANVAS_LIBTV_CLI?.trim() || program('libtv', ['backend/bin', 'bin'], 'backend/bin') || '',
    launcher: launchers.find(isFile) ?? applicationPath('scripts', COMPONENT, 'embedded-server.mjs'),
    buildManifest: join(root, 'tidewren-build-manifest.json'),
    releaseManifest: join(root, 'release-manifest.json'),
    data,
    logs: join(data, 'logs'),
  }
}

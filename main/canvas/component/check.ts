// Before a canvas opens: is the component complete and, in an installed studio, the maker's full release?
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, asText, errorMessage, isRecord, type UnknownRecord } from '@shared/values'
import { isCanvasDevelopmentMode, thisMachine, type VqCanvasPaths } from './layout'

/** Names the maker's own build of the canvas component, in its manifests and in every check of them. */
const CANVAS_COMPONENT_IDENTITY = {
  owner: 'TANSY',
  product: 'plotvane-canvas',
  trustRoot: 'tansy-cloud',
  feed: 'tansy-cloud',
}

const REQUIRED_FULL_RELEASE_FILES = ['tidewren-build-manifest.json', 'release-manifest.json']
const REQUIRED_FULL_RELEASE_DIRECTORIES = ['frontend/assets', 'frontend/creative-presets']

const { owner, product, trustRoot, feed } = CANVAS_COMPONENT_IDENTITY

function requireFile(path: string, label: string): void {
  if (!statSync(path, { throwIfNoEntry: false })) throw new Error(`砚舟画布 ${label}缺失：${path}`)
}

function readJson(path: string, label: string): UnknownRecord {
  try {
    requireFile(path, `${label}清单`)
    const manifest: unknown = JSON.parse(readFileSync(path, 'utf8'))
    if (!isRecord(manifest)) throw new Error('must be an object')
    return manifest
  } catch (error) {
    throw new Error(`砚舟画布 ${label}清单无法读取：${errorMessage(error)}`)
  }
}

const hasOwnFeed = (policy: UnknownRecord) => policy.owner === owner && policy.feed === feed
const isFreeOfUpstream = (policy: UnknownRecord) =>
  policy.upstreamAutoUpdate === false && policy.upstreamSignatureRequired === false

export function buildManifestFault(manifest: UnknownRecord): string | undefined {
  const target = asRecord(manifest.target)
  const identity = asRecord(manifest.productIdentity)
  const policy = asRecord(manifest.updatePolicy)
  const checks: [boolean, string][] = [
    [manifest.component === 'tidewren-canvas', '组件标识不是 tidewren-canvas'],
    [target.platform === 'win32' && target.arch === 'x64', '目标不是 Windows x64'],
    [identity.owner === owner && identity.name === product, '产品身份不是砚舟画布授权组件'],
    [identity.updateTrustRoot === trustRoot, `更新信任根不是 ${owner} 云端`],
    [hasOwnFeed(policy), `更新源不是 ${owner} 云端`],
    [isFreeOfUpstream(policy), '仍启用了 TIDEWREN 自动更新或签名'],
  ]
  return checks.find(([holds]) => !holds)?.[1]
}

export function isOwnFullRelease(manifest: UnknownRecord): boolean {
  const policy = asRecord(manifest.updatePolicy)
  return (
    manifest.format === 'vq-canvas-authorized-component-manifest' &&
    manifest.product === product &&
    manifest.owner === owner &&
    manifest.platform === 'windows-x64' &&
    manifest.releaseClass === 'full' &&
    hasOwnFeed(policy) &&
    isFreeOfUpstream(policy)
  )
}

function assertVqBuildManifest(paths: VqCanvasPaths): void {
  const build = readJson(paths.buildManifest, '画布构建')
  const fault = buildManifestFault(build)
  if (fault) throw new Error(`砚舟画布 构建清单无效：${fault}`)
  if (!isOwnFullRelease(readJson(paths.releaseManifest, '画布发行')))
    throw new Error(`砚舟画布 发行清单无效：组件未按 ${owner} 身份发布`)

  const libtv = asRecord(asRecord(build.localRuntimes).libtvCli)
  if (libtv.bundled !== true) return
  requireFile(paths.libtvCli, 'LibTV CLI')
  if (libtv.executable !== 'backend/bin/libtv.exe' || !/^[\da-f]{64}$/i.test(asText(libtv.sha256)))
    throw new Error('砚舟画布 LibTV CLI 完整性校验失败')
}

/** Fails with the first fault. A studio that runs from its sources needs the files only, on any system. */
export function assertVqCanvasComponent(paths: VqCanvasPaths, machine = thisMachine()): void {
  const isDevelopment = isCanvasDevelopmentMode(machine)
  if (!isDevelopment && machine.platform !== 'win32') throw new Error('砚舟画布 当前只支持 Windows x64')
  if (!isDevelopment && machine.arch !== 'x64') throw new Error('砚舟画布 需要 Windows x64')

  requireFile(join(paths.frontend, 'index.html'), '前端组件')
  requireFile(paths.serverEntry, '后端组件')
  requireFile(paths.launcher, '嵌入启动器')
  const programs = [
    [paths.node, 'Node 运行时'],
    [paths.ffmpeg, 'FFmpeg 运行时'],
    [paths.ffprobe, 'FFprobe 运行时'],
  ] as const
  for (const [path, label] of programs) {
    const isOnSearchPath = isDevelopment && !/[/\\]/.test(path)
    if (!isOnSearchPath) requireFile(path, label)
  }
  if (isDevelopment) return

  for (const file of REQUIRED_FULL_RELEASE_FILES) requireFile(join(paths.root, file), `正式发行资源 ${file}`)
  for (const folder of REQUIRED_FULL_RELEASE_DIRECTORIES) {
    const path = join(paths.root, folder)
    if (!statSync(path, { throwIfNoEntry: false })?.isDirectory()) throw new Error(`砚舟画布 正式发行目录缺失：${path}`)
  }
  assertVqBuildManifest(paths)
}

import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { temporaryDirectory } from '@main/support/testing'
import { expect, test } from 'vitest'
import { assertVqCanvasComponent } from './check'
import { type CanvasMachine, resolveVqCanvasPaths } from './layout'

const RELEASE: CanvasMachine = { platform: 'win32', arch: 'x64', packaged: true }
const SOURCES: CanvasMachine = { platform: 'linux', arch: 'arm64', packaged: false }

const updatePolicy = {
  owner: 'TANSY',
  feed: 'tansy-cloud',
  upstreamAutoUpdate: false,
  upstreamSignatureRequired: false,
}
const BUILD = {
  component: 'tidewren-canvas',
  target: { platform: 'win32', arch: 'x64' },
  productIdentity: { owner: 'TANSY', name: 'plotvane-canvas', updateTrustRoot: 'tansy-cloud' },
  updatePolicy,
}
const FULL_RELEASE = {
  format: 'vq-canvas-authorized-component-manifest',
  product: 'plotvane-canvas',
  owner: 'TANSY',
  platform: 'windows-x64',
  releaseClass: 'full',
  updatePolicy,
}

function component(build: unknown = BUILD, release: unknown = FULL_RELEASE) {
  const root = temporaryDirectory()
  const files = {
    'frontend/index.html': '',
    'frontend/assets/page.js': '',
    'frontend/creative-presets/a.png': '',
    'backend/index.js': '',
    'launcher/embedded-server.mjs': '',
    'node.exe': '',
    'backend/bin/ffmpeg.exe': '',
    'bin/ffmpeg.exe': '',
    'bin/ffprobe.exe': '',
    'tidewren-build-manifest.json': JSON.stringify(build),
    'release-manifest.json': JSON.stringify(release),
  }
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true })
    writeFileSync(join(root, path), content)
  }
  return root
}

function check(root: string, machine: CanvasMachine, env: NodeJS.ProcessEnv = {}): void {
  const settings = { TIDEWREN_CANVAS_COMPONENT_DIR: ` ${root} `, ...env }
  assertVqCanvasComponent(resolveVqCanvasPaths('/user', settings, machine), machine)
}

test('every part is found where this component keeps it, unless a setting names another', () => {
  const root = component()
  const env = { TIDEWREN_CANVAS_COMPONENT_DIR: root, TIDEWREN_CANVAS_FFPROBE: '/opt/ffprobe' }
  expect(resolveVqCanvasPaths('/user', env, RELEASE)).toMatchObject({
    root,
    serverEntry: join(root, 'backend/index.js'),
    node: join(root, 'node.exe'),
    ffmpeg: join(root, 'backend/bin/ffmpeg.exe'),
    ffprobe: '/opt/ffprobe',
    libtvCli: '',
    data: join('/user', 'data', 'tidewren-canvas'),
  })
  expect(resolveVqCanvasPaths('/user', env, SOURCES)).toMatchObject({ node: 'node', ffmpeg: 'ffmpeg' })
  expect(() => check(root, RELEASE)).not.toThrow()
})

test('a studio that runs from its sources asks for no release, on any system', () => {
  const root = component([], [])
  expect(() => check(root, SOURCES)).not.toThrow()
  expect(() => check(root, SOURCES, { TIDEWREN_CANVAS_NODE: '/nowhere/node' })).toThrow('Node 运行时缺失')
  expect(() => check('/nowhere', SOURCES)).toThrow('前端组件缺失')
})

const libtvCli = { bundled: true, executable: 'backend/bin/libtv.exe', sha256: 'abc' }
test.each<[string, unknown, unknown?, Partial<CanvasMachine>?]>([
  ['砚舟画布 当前只支持 Windows x64', BUILD, FULL_RELEASE, { platform: 'darwin' }],
  ['砚舟画布 需要 Windows x64', BUILD, FULL_RELEASE, { arch: 'arm64' }],
  ['砚舟画布 画布构建清单无法读取：must be an object', []],
  ['砚舟画布 构建清单无效：目标不是 Windows x64', { ...BUILD, target: [] }],
  [
    '砚舟画布 构建清单无效：仍启用了 TIDEWREN 自动更新或签名',
    { ...BUILD, updatePolicy: { ...updatePolicy, upstreamSignatureRequired: undefined } },
  ],
  ['砚舟画布 发行清单无效：组件未按 TANSY 身份发布', BUILD, { ...FULL_RELEASE, releaseClass: 'lite' }],
  ['砚舟画布 LibTV CLI 完整性校验失败', { ...BUILD, localRuntimes: { libtvCli } }],
])('an installed studio refuses: %s', (error, build, release, machine) => {
  const root = component(build, release)
  writeFileSync(join(root, 'bin/libtv.exe'), '')
  expect(() => check(root, { ...RELEASE, ...machine })).toThrow(error)
  rmSync(join(root, 'frontend/assets'), { recursive: true })
  expect(() => check(root, { ...RELEASE, ...machine })).toThrow(machine ? error : '砚舟画布 正式发行目录缺失')
})

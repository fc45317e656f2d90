import { execFile } from 'node:child_process'
import { chmod, mkdir, mkdtemp, readdir, rename, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { singleFlight } from '@main/cloud/session/single-flight'
import { writePrivateFile } from '@main/support/atomic-file'
import { isInstalled } from '@main/support/installation'
import { trimmedText } from '@shared/values'
import { downloadVerifiedArtifact, extractTgz } from './archive'
import {
  CODEX_RUNTIME_ARTIFACTS,
  CODEX_VERSION_LINE,
  type CodexRuntimeArtifact,
  findCodexRuntimeArtifact,
  VQ_CODEX_VERSION,
} from './runtime-artifacts'

const VERSION_CHECK_TIMEOUT_MS = 5000
const STAGING_PREFIX = '.vq-codex-runtime-'
const MACOS_DEVELOPMENT_COPY = '/Applications/ChatGPT.app/Contents/Resources/codex'

interface CodexRuntimeOptions {
  /** Belongs to the runtime alone: an installation replaces it as a whole. */
  runtimeRoot: string
  /** Read at every use: the start script learns the registry's address only after the studio has started. */
  env: NodeJS.ProcessEnv
  artifacts?: readonly CodexRuntimeArtifact[]
  /** Ends a download. */
  stopped?: AbortSignal
}

/** Whether this is the agent, in the accepted version. */
export async function executeVersion(command: string): Promise<boolean> {
  // It reads settings from its home, and would make one in the user's. Every user may write to the folder around this one.
  const home = await mkdtemp(join(tmpdir(), 'plotvane-agent-home-'))
  const options = {
    timeout: VERSION_CHECK_TIMEOUT_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
    env: { ...process.env, CODEX_HOME: home },
  } as const
  const isAccepted = await new Promise<boolean>((resolve) => {
    const child = execFile(command, ['--version'], options, (error, output) =>
      resolve(!error && output.split(/\r?\n/).includes(CODEX_VERSION_LINE)),
    )
    child.stdin?.on('error', () => {}).end()
  })
  await rm(home, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  return isAccepted
}

export function createCodexRuntime(options: CodexRuntimeOptions) {
  const { runtimeRoot, env, artifacts = CODEX_RUNTIME_ARTIFACTS, stopped } = options

  function artifactOfThisSystem(): CodexRuntimeArtifact {
    const { platform, arch } = process
    const artifact = findCodexRuntimeArtifact(platform, arch, artifacts)
    if (artifact) return artifact
    const supported = artifacts.map((entry) => `${entry.platform}-${entry.arch}`).join('、')
    throw new Error(`当前平台 ${platform}-${arch} 没有受控 Codex Runtime；支持 ${supported}。`)
  }

  async function resolveExplicitDevelopmentRuntime(): Promise<string | undefined> {
    const named = trimmedText(env.VQ_CODEX_CLI_PATH)
    if (named && (await executeVersion(named))) return named
    const hasCopy = process.platform === 'darwin' && !isInstalled() && (await executeVersion(MACOS_DEVELOPMENT_COPY))
    return hasCopy ? MACOS_DEVELOPMENT_COPY : undefined
  }

  async function removeAbandonedStaging(parent: string): Promise<void> {
    const abandoned = (await readdir(parent)).filter((name) => name.startsWith(STAGING_PREFIX))
    await Promise.all(abandoned.map((name) => rm(join(parent, name), { recursive: true, force: true })))
  }

  async function stagePackage(artifact: CodexRuntimeArtifact, staging: string): Promise<string> {
    const { executableRelativePath, sha512Base64, archivePath, packageVersion, platform, arch } = artifact
    const archive = join(staging, 'runtime.tgz')
    const registry = trimmedText(env.PLOTVANE_NPM_REGISTRY).replace(/\/+$/, '')
    const urls = registry ? [`${registry}/${archivePath}`] : []
    await downloadVerifiedArtifact({ urls, sha512Base64 }, archive, stopped)

    const extracted = join(staging, 'extracted')
    await mkdir(extracted)
    await extractTgz(archive, extracted)
    const packageRoot = join(extracted, 'package')
    const executable = join(packageRoot, executableRelativePath)
    const isThere = await stat(executable).then(
      (status) => status.isFile(),
      () => false,
    )
    if (!isThere) throw new Error('Codex Runtime 压缩包缺少预期可执行文件')
    await chmod(executable, 0o755).catch(() => {})
    if (!(await executeVersion(executable))) throw new Error('Codex Runtime 版本校验失败')

    const manifest = { version: VQ_CODEX_VERSION, packageVersion, platform, arch, sha512: sha512Base64 }
    await writePrivateFile(join(packageRoot, 'vq-runtime-manifest.json'), JSON.stringify(manifest, null, 2))
    return packageRoot
  }

  async function installManagedRuntime(): Promise<string> {
    const artifact = artifactOfThisSystem()
    const executable = join(runtimeRoot, artifact.executableRelativePath)
    if (await executeVersion(executable)) return executable

    const parent = dirname(runtimeRoot)
    await mkdir(parent, { recursive: true })
    await removeAbandonedStaging(parent)
    const staging = await mkdtemp(join(parent, STAGING_PREFIX))
    try {
      const packageRoot = await stagePackage(artifact, staging)
      await rm(runtimeRoot, { recursive: true, force: true })
      await rename(packageRoot, runtimeRoot)
      return executable
    } finally {
      await rm(staging, { recursive: true, force: true }).catch(() => {})
    }
  }
  const installOnce = singleFlight(installManagedRuntime)

  return {
    /** The path of a usable agent. The first call downloads it, unless the environment names a copy. */
    resolveVqCodexRuntime: async () => (await resolveExplicitDevelopmentRuntime()) ?? installOnce(),
  }
}

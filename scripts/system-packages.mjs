import { existsSync } from 'node:fs'
import { run } from './project.mjs'

/** On Debian as root, installs the packages. Elsewhere it does nothing: the caller looks again, and tells what is missing. */
export async function installOnDebian(packages) {
  if (!packages.length || process.getuid?.() !== 0 || !existsSync('/etc/debian_version')) return
  console.log(`正在安装 ${packages.join('、')}……`)
  const options = { env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' } }
  const patience = ['-o', 'DPkg::Lock::Timeout=600', '-o', 'Acquire::Retries=3']
  // One source that does not answer fails the update, while the others may hold all that is needed.
  await run('apt-get', ['update', '-qq', ...patience], options)
  await run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...patience, ...packages], options)
}

// The scripts run before any package is installed, so they use nothing but Node itself.
import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

export const ROOT = fileURLToPath(new URL('..', import.meta.url))

/** Runs a program in the project's root, with its output shown. Answers whether it succeeded. */
export function run(program, args, options = {}) {
  return new Promise((resolve) => {
    spawn(program, args, { cwd: ROOT, stdio: 'inherit', ...options })
      .once('error', () => resolve(false))
      .once('exit', (code) => resolve(code === 0))
  })
}

export function readText(path) {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return undefined
  }
}

/** Runs a script's work; a failure is told in its one sentence, without a stack. */
export async function runScript(work) {
  try {
    await work()
  } catch (error) {
    console.error(error.message)
    process.exit(1)
  }
}

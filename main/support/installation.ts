// Where the program's own files lie.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import manifest from '../../package.json' with { type: 'json' }

export const PRODUCT_NAME = '砚舟写作'
export const APP_VERSION: string = manifest.version

// Two levels up, from this source file as from its bundle in dist/host.
const ROOT = fileURLToPath(new URL('../..', import.meta.url))

export function applicationPath(...segments: string[]): string {
  return join(ROOT, ...segments)
}

/** A file that the studio carries: `resourcePath('skills')`. */
export function resourcePath(...segments: string[]): string {
  return applicationPath('resources', ...segments)
}

export function builtPath(...segments: string[]): string {
  return applicationPath('dist', ...segments)
}

/** An installed copy carries no sources. */
export function isInstalled(): boolean {
  return !existsSync(applicationPath('main'))
}

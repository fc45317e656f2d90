import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Writes texts by their relative paths, and answers the folder. */
export function writeFiles(folder: string, files: Record<string, string>): string {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), text)
  }
  return folder
}

/** A SKILL.md that is switched on, with these lines in its manifest. */
export function skillText(body: string, ...manifest: string[]): string {
  return ['---', 'manifest:', ...['enabled: true', ...manifest].map((line) => `  ${line}`), '---', body].join('\n')
}

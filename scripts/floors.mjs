// The order of the folders of main/. A folder imports only from floors below its own; what it needs from beside or
// above is handed to it in main/services.ts. Run as a program, this names every import that points the wrong way.
import { readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { ROOT } from './project.mjs'

const FLOORS = [
  ['support'],
  ['image-inventory'],
  ['channels', 'asset-files', 'ports', 'backups'],
  ['app', 'cloud', 'workspace', 'updates'],
  ['windows', 'projects', 'images', 'skills', 'story-state', 'transfer', 'diagnostics'],
  ['ai', 'storage'],
  ['coding-agent', 'assets', 'assistant', 'humanize', 'review', 'extraction', 'video-analysis', 'market', 'ip-monitor'],
  ['characters', 'voices', 'visual-style', 'decomposition', 'reference-library', 'storyboard'],
  ['archives', 'feishu', 'long-text-decomposition', 'cloud-sync', 'jimeng'],
  ['adaptation', 'canvas'],
  ['external-jobs'],
  ['web-host'],
]

const floorOf = new Map(FLOORS.flatMap((folders, floor) => folders.map((folder) => [folder, floor])))

function faultsOf(file) {
  const [folder] = file.split('/')
  if (!floorOf.has(folder)) return [`main/${folder}/ has no floor in scripts/floors.mjs`]
  const source = readFileSync(`${ROOT}/main/${file}`, 'utf8')
  return [...source.matchAll(/(?:from |import\()'(\.[^']*|@main\/[^']*)'/g)].flatMap(([, target]) => {
    const path = target.startsWith('.') ? posix.join(posix.dirname(file), target) : target.slice('@main/'.length)
    const [used] = path.split('/')
    const isAllowed = used === folder || used === '..' || floorOf.get(used) < floorOf.get(folder)
    return isAllowed ? [] : [`main/${file} imports ${target}, which does not lie below main/${folder}/`]
  })
}

const faults = readdirSync(`${ROOT}/main`, { recursive: true, encoding: 'utf8' })
  .map((file) => file.replaceAll('\\', '/'))
  .filter((file) => file.includes('/') && file.endsWith('.ts') && !/[./](?:test|testing)\.ts$/.test(file))
  .flatMap(faultsOf)
for (const fault of new Set(faults)) console.error(fault)
process.exitCode = faults.length ? 1 : 0

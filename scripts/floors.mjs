// The order of the folders of shared/, main/ and renderer/. A folder imports only from floors below its own. What one in
// shared/ needs from beside or above belongs further down, or is handed in; one in main/ gets it in main/services.ts; a
// page loads it with import(), or finds its state in the store. Run as a program, this names every import that points the
// wrong way.
import { readdirSync, readFileSync } from 'node:fs'
import { posix } from 'node:path'
import { ROOT } from './project.mjs'

const SHARED = [
  ['async', 'markdown', 'values'],
  ['design', 'diagnostics', 'logging', 'media', 'settings', 'stand-ins', 'storage', 'text', 'updates'],
  ['assets', 'cloud', 'images', 'outline', 'screenplay'],
  ['ai', 'changes', 'chapters', 'cloud-sync'],
  ['mutations', 'short-drama', 'story-state', 'transfer', 'visual-style'],
  ['characters', 'reference-library'],
  ['adaptation', 'knowledge', 'scenes', 'skills'],
  ['episodes', 'props', 'video-analysis'],
  ['assistant', 'extraction', 'storyboard'],
  ['co-reading', 'long-text-decomposition', 'projects', 'review', 'storyboard-tasks'],
  ['canvas', 'decomposition', 'external-jobs', 'feishu', 'fusion', 'humanize', 'ip-monitor', 'jimeng', 'market'],
  ['copies', 'workspace'],
  ['archives', 'channels', 'opening'],
  ['web-edition'],
]

const MAIN = [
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

const RENDERER = [
  ['platform', 'design'],
  ['store'],
  ['settings', 'images', 'markdown', 'router', 'long-text-decomposition'],
  ['ai', 'diagnostics', 'updates'],
  ['extraction', 'transfer', 'visual-style'],
  ['archives'],
  ['cloud-sync', 'decomposition', 'feishu', 'humanize', 'storyboard'],
  ['storage'],
  ['canvas', 'project-center', 'workbench'],
  ['assets', 'chapter-studio', 'market', 'relations', 'story-state'],
  ['characters', 'props', 'reference-library', 'review', 'scenes'],
  [
    'adaptation',
    'assistant',
    'bgm-guide',
    'cover-workbench',
    'episodes',
    'fusion',
    'ip-monitor',
    'video-analysis',
    'wizard',
  ],
  ['shell'],
]

function faultsIn(tree, floors, imports) {
  const floorOf = new Map(floors.flatMap((folders, floor) => folders.map((folder) => [folder, floor])))
  const alias = `@${tree}/`

  function faultsOf(file) {
    const [folder] = file.split('/')
    if (!floorOf.has(folder)) return [`${tree}/${folder}/ has no floor in scripts/floors.mjs`]
    const source = readFileSync(`${ROOT}/${tree}/${file}`, 'utf8')
    return [...source.matchAll(imports)].flatMap(([, target]) => {
      if (!target.startsWith('.') && !target.startsWith(alias)) return []
      const path = target.startsWith('.') ? posix.join(posix.dirname(file), target) : target.slice(alias.length)
      const [used] = path.split('/')
      const isAllowed = used === folder || used === '..' || floorOf.get(used) < floorOf.get(folder)
      return isAllowed ? [] : [`${tree}/${file} imports ${target}, which does not lie below ${tree}/${folder}/`]
    })
  }

  return readdirSync(`${ROOT}/${tree}`, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => file.includes('/') && /\.(?:ts|vue)$/.test(file))
    .filter((file) => !/(?:^testing\/|[./](?:test|testing)\.ts$)/.test(file))
    .flatMap(faultsOf)
}

/** Records hold one another, and so do their types. They are gone when the program runs, and bind no rule to another. */
const VALUES = /^(?:import|export) (?!type )(?:\{[^}]*\}|\* as \w+|\*|\w+) from '([^']+)'/gm

const faults = [
  ...faultsIn('shared', SHARED, VALUES),
  ...faultsIn('main', MAIN, /(?:from |import\()'([^']+)'/g),
  ...faultsIn('renderer', RENDERER, /(?:from |^import )'([^']+)'/gm),
]
for (const fault of new Set(faults)) console.error(fault)
process.exitCode = faults.length ? 1 : 0

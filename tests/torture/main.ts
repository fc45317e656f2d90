// `npm run torture [-- --seed S --rounds N --lanes N]`: rounds of work in the real program, each ended by a hard kill.
// `npm run torture -- --replay FOLDER` plays a failed round again, from the database with which it began. Pictures are
// never replaced, so those that are there at the end serve as well.
import { randomInt } from 'node:crypto'
import { copyFile, cp, mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { ASSETS_DIR_NAME } from '@main/asset-files/paths'
import { openDatabase } from '@main/support/sqlite'
import { getWorkspaceDbPath } from '@main/workspace/paths'
import { createLargeWorkspace } from '@shared/testing/large-workspace'
import { type Studio, type StudioOptions, withStudio } from '../harness/studio'
import { playRound, type RoundReport } from './round'

const text = { type: 'string' } as const
const { values: options } = parseArgs({ options: { seed: text, rounds: text, lanes: text, replay: text } })

function count(option: 'rounds' | 'lanes', otherwise: number): number {
  const value = Number(options[option] ?? otherwise)
  if (!Number.isInteger(value) || value < 1) throw new Error(`--${option} takes a whole number from 1`)
  return value
}

const reports: RoundReport[] = []
const failures = () => reports.filter(({ faults }) => faults.length > 0).length
const assetsIn = (userDataDir: string) => join(userDataDir, 'data', ASSETS_DIR_NAME)
const databaseIn = (userDataDir: string) => getWorkspaceDbPath(join(userDataDir, 'data'))

async function playAndReport(studio: Studio, name: string): Promise<void> {
  const before = join(studio.filesDir, 'before.db')
  const db = openDatabase(databaseIn(studio.userDataDir), { readonly: true })
  await db.backup(before).finally(() => db.close())
  studio.output = ''

  const report = await playRound(studio, name)
  reports.push(report)
  if (reports.length % 10 === 0) console.log(`${reports.length} rounds, ${failures()} failed`)
  if (report.faults.length === 0) return

  const folder = await mkdtemp(join(tmpdir(), 'plotvane-torture-'))
  await mkdir(assetsIn(studio.userDataDir), { recursive: true })
  await copyFile(before, join(folder, 'before.db'))
  await cp(assetsIn(studio.userDataDir), join(folder, 'assets'), { recursive: true })
  await writeFile(join(folder, 'round.json'), JSON.stringify({ name, ...report, hostOutput: studio.output }, null, 2))
  console.log([`Round ${name} FAILED: ${report.story.join(', ')}`, ...report.faults.slice(0, 10)].join('\n  '))
  console.log(`Replay: npm run torture -- --replay ${folder}`)
}

/** Every lane has a library of its own, which lives through all of its rounds. */
async function run(seed: string, rounds: number, lanes: number): Promise<void> {
  console.log(`Seed ${seed}: ${rounds} rounds in ${lanes} lanes`)
  const library = createLargeWorkspace({ books: 3, chaptersPerBook: 8, castPerBook: 3, aiRunsPerBook: 2 })
  const [first, ...others] = library.projects
  const drama = { ...first!, title: '短剧雾港', projectKind: 'short-drama' as const }
  // An outlined episode that is deleted comes back, as an empty one.
  const episodes = { ...library.workspaces[drama.id]!, outlineItems: [] }
  const workspace = {
    ...library,
    projects: [drama, ...others],
    workspaces: { ...library.workspaces, [drama.id]: episodes },
  }
  const playLane = (_: unknown, lane: number) =>
    withStudio({ workspace }, async (studio) => {
      for (let round = lane + 1; round <= rounds && failures() === 0; round += lanes) {
        await playAndReport(studio, `${seed}/${round}`)
      }
    })
  await Promise.all(Array.from({ length: Math.min(lanes, rounds) }, playLane))
}

/** Steps and kill are the same; the machine's timing is not, so it is tried several times. */
async function replay(folder: string, tries: number): Promise<void> {
  const { name } = JSON.parse(await readFile(join(folder, 'round.json'), 'utf8'))
  console.log(`Replaying round ${name}, up to ${tries} times`)
  const prepare: StudioOptions['prepare'] = async (userDataDir) => {
    await copyFile(join(folder, 'before.db'), databaseIn(userDataDir))
    await cp(join(folder, 'assets'), assetsIn(userDataDir), { recursive: true })
  }
  while (reports.length < tries && failures() === 0)
    await withStudio({ prepare }, (studio) => playAndReport(studio, name))
}

const seed = options.seed ?? String(randomInt(1e9))
if (options.replay) await replay(options.replay, count('rounds', 5))
else await run(seed, count('rounds', 200), count('lanes', 2))

const events = reports.flatMap(({ story }) => story)
const total = (field: 'acknowledged' | 'open') => reports.reduce((sum, report) => sum + report[field], 0)
console.log()
for (const event of [...new Set(events)].sort()) {
  console.log(`${String(events.filter((each) => each === event).length).padStart(6)}  ${event}`)
}
console.log(`${total('acknowledged')} edits were acknowledged; ${total('open')} more were on their way at a kill.`)
console.log(`${options.replay ? 'Replay' : `Seed ${seed}`}: ${reports.length} rounds, ${failures()} failed`)
process.exitCode = failures() ? 1 : 0

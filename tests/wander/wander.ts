import { AsyncLocalStorage } from 'node:async_hooks'
import { join } from 'node:path'
import type { ProjectKind } from '@shared/projects/types'
import { errorMessage } from '@shared/values'
import { test, vi } from 'vitest'
import { createRandom } from '../torture/random'
import { Author, Fault, type Steps } from './author'
import { Planner } from './board/planner'
import { PLANNER_STEPS } from './board/steps'
import { Filmer } from './filming/filmer'
import { checkBoards } from './filming/oracles'
import { FILMING_STEPS } from './filming/steps'
import { type Host, startHost } from './host'
import { portray } from './keeping-steps'
import { checkAll, checkTexts, watchStructure } from './oracles'
import { checkReviews } from './reviewing/oracles'
import { Reviser } from './reviewing/reviser'
import { REVISER_STEPS } from './reviewing/steps'
import { STEPS } from './steps'
import { startTeam, TEAM_STEPS, TeamAuthor } from './team'
import { WORLD_STEPS, Worldbuilder } from './world'

// Modules of a page have addresses from which the host can't tell its folder.
vi.mock('@main/support/installation', () => {
  const path = (...segments: string[]) => join(process.cwd(), ...segments)
  return {
    ...{ PRODUCT_NAME: '砚舟写作', APP_VERSION: '1.0.0', isInstalled: () => false },
    ...{ applicationPath: path, resourcePath: path.bind(null, 'resources'), builtPath: path.bind(null, 'dist') },
  }
})

vi.mock('@renderer/design/confirm', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  useConfirm: vi.fn(() => async () => true),
}))
vi.mock('@local-cloud/skills/shelf', () => ({ createSkillShelf: () => ({}) }))

// One queue runs the watchers of all windows. Each goes on in the window that it belongs to.
vi.mock('vue', async (importOriginal) => {
  const vue = await importOriginal<typeof import('vue')>()
  const watch = (source: never, callback: () => void, options?: object) =>
    vue.watch(source, AsyncLocalStorage.bind(callback), options)
  return { ...vue, watch }
})

const options: {
  kind: ProjectKind | 'board' | 'filming' | 'review' | 'team' | 'world'
  minutes: number
  seed: number
  steps: string
} = JSON.parse(process.env.WANDER!)
/** A step with the seed of its own chances, so that it does the same when others are left out: `split:17`. */
type Plan = readonly string[]

const BOOKS_PER_HOST = 25
const DEEP_EVERY = 5
const MAX_TRIES = 200
const MAX_SHRINKING_MS = 90_000
const MAX_REPLAYS = 5

/** A drama that is filmed or planned on a board has steps of its own, and others matter less. */
const stepsOf: Record<string, Steps> = {
  board: PLANNER_STEPS,
  filming: { ...STEPS, ...FILMING_STEPS },
  review: REVISER_STEPS,
  team: { ...STEPS, ...TEAM_STEPS },
  world: WORLD_STEPS,
}
const steps = stepsOf[options.kind] ?? STEPS
let team: ReturnType<typeof startTeam> | undefined
async function createAuthor(host: Host): Promise<Author> {
  const page = await host.openPage()
  if (options.kind === 'filming') return new Filmer(host, page)
  if (options.kind === 'board') return new Planner(host, page)
  if (options.kind === 'review') return new Reviser(host, page)
  if (options.kind === 'world') return new Worldbuilder(host, page, 'novel')
  if (options.kind !== 'team') return new Author(host, page, options.kind)
  team ??= startTeam(host)
  const { host: other, ...cloud } = await team
  return new TeamAuthor(host, page, other, await other.openPage(), cloud)
}
const deck = Object.entries(steps).flatMap(([name, { weight }]) => Array<string>(weight).fill(name))
const done = new Map<string, number>()

async function play(host: Host, plan: Plan) {
  const author = await createAuthor(host)
  const inside = <T>(work: () => T) => author.page.inside(work)
  try {
    await inside(() => author.begin(createRandom('begin')))
    for (const [at, entry] of plan.entries()) {
      const name = entry.split(':')[0]!
      const step = steps[name]!
      author.trail.push(entry)
      const checkStructure = watchStructure(author, step)
      if ((await inside(() => step.run(author, createRandom(entry)))) === false) {
        author.trail.splice(-1, 1, `${entry} (nothing to do)`)
        continue
      }
      done.set(name, (done.get(name) ?? 0) + 1)
      await inside(() => author.save())
      if (options.steps) author.trail.push(await portray(author, author.textOf))
      checkStructure()
      await inside(() => checkTexts(author))
      if (author instanceof Filmer) await checkBoards(author)
      if (author instanceof Reviser) await inside(() => checkReviews(author))
      if (author instanceof Worldbuilder) author.checkWorld()
      if (at % DEEP_EVERY === DEEP_EVERY - 1) await inside(() => checkAll(author))
    }
    await inside(() => checkAll(author))
    await inside(() => STEPS.reopen!.run(author, createRandom('')))
    await inside(() => checkAll(author))
  } catch (error) {
    const kind = error instanceof Fault ? error.kind : errorMessage(error).slice(0, 60)
    return { kind, trail: author.trail, error: error instanceof Fault ? error.message : (error as Error).stack }
  } finally {
    author.close()
  }
}

/** Leaves out whatever the fault doesn't need, in ever smaller pieces. */
async function shrink(host: Host, plan: Plan, kind: string): Promise<Plan> {
  let fewest = plan
  let tries = 0
  const end = Date.now() + MAX_SHRINKING_MS
  for (let size = Math.ceil(plan.length / 2), found = false; size > 0; size = found ? size : Math.floor(size / 2)) {
    found = false
    for (let at = fewest.length - size; at >= 0 && tries < MAX_TRIES && Date.now() < end; at -= size) {
      const fewer = fewest.toSpliced(at, size)
      tries++
      if ((await play(host, fewer))?.kind !== kind) continue
      fewest = fewer
      found = size === 1
    }
  }
  return fewest
}

async function report(host: Host, plan: Plan, seen?: Awaited<ReturnType<typeof play>>): Promise<void> {
  let fault: Awaited<ReturnType<typeof play>>
  // Some faults hang on who is faster.
  for (let tries = 0; tries < MAX_REPLAYS && !fault; tries++) fault = await play(host, plan)
  if (!fault) console.log('All that the author meant holds.', seen ? 'Before, it did not:' : '')
  const shown = fault ?? seen
  if (shown) console.log(`\n${shown.trail.join('\n')}\n${shown.error}`)
  console.log(`Replay: npm run wander -- --kind ${options.kind} --steps ${plan.join()}\n`)
}

test('wander', async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  const known = new Map<string, number>()
  let host = startHost()
  if (options.steps) await report(host, options.steps.split(','))
  else {
    const end = Date.now() + options.minutes * 60_000
    let books = 0
    for (; Date.now() < end; books++) {
      // Teammates keep theirs.
      if (!team && books % BOOKS_PER_HOST === BOOKS_PER_HOST - 1) {
        await host.close()
        host = startHost()
      }
      const random = createRandom(`${options.seed}/${books}`)
      const plan = Array.from(
        { length: random.between(10, 50) },
        () => `${random.pick(deck)}:${random.between(1, 1e6)}`,
      )
      // Half of the books begin with a plan.
      if (steps.openPlanned && random.chance(0.5)) plan.unshift(`openPlanned:${random.between(1, 1e6)}`)
      const fault = await play(host, plan)
      if (!fault) continue
      const times = known.get(fault.kind) ?? 0
      known.set(fault.kind, times + 1)
      if (times > 0) continue
      const tried = plan.slice(0, fault.trail.filter((line) => !line.startsWith(' ')).length)
      await report(host, await shrink(host, tried, fault.kind), fault)
    }
    for (const [name, count] of [...done].sort()) console.log(`${String(count).padStart(6)}  ${name}`)
    console.log(`Seed ${options.seed}: ${books} books; faults: ${JSON.stringify(Object.fromEntries(known))}`)
  }
  await host.close()
})

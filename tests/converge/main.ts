// `npm run converge [-- --seed S --rounds N --studios N --tabs N]`: an author's studios, and the tabs of his browser, share
// works and edit them, also in forms and with a model that answers late, while connections break and studios, tabs and the
// cloud are killed. In the end all must hold the same, and every text that was acknowledged must stand in its record, in a
// version or in the log of the conflicts.
import { randomInt } from 'node:crypto'
import { copyFile, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { LOCAL_PROOF_HEADER, proveLocally } from '@main/support/local-cloud-key'
import { delay } from '@shared/async/waits'
import type { ProjectKind } from '@shared/projects/types'
import { aChapter, aCharacter, anOutlineItem, aPayload, aProject, aWorkspace } from '@shared/testing/builders'
import { errorMessage } from '@shared/values'
import { ensureBuild } from '../../scripts/ensure-build.mjs'
import { Studio, TEST_ACCOUNT } from '../harness/studio'
import { CloudProcess } from '../harness/team'
import { launchWeb } from '../harness/web'
import { createRandom, type Random } from '../torture/random'
import { change, type Desk, editSomething, hasWork, save } from './edits'
import { createLedger, type Ledger } from './ledger'
import { type Machine, openTab } from './machines'
import { pauseOrResume, resumeAll } from './pauses'
import { changePictures, type Pictures, pictureFaults } from './pictures'
import { planFaults } from './plan'
import { cloudTexts, differences, keptTexts, readRecords, type Work } from './records'
import { type Relay, startRelay, WEATHERS } from './relay'
import { noise, settle, settleConflicts } from './settle'
import { takePart } from './sharing'
import { answerAll, askModel, fillInForm, type LateModel, startLateModel, typeInEditor } from './writers'

const text = { type: 'string' } as const
const { values: options } = parseArgs({ options: { seed: text, rounds: text, studios: text, tabs: text } })
const seed = options.seed ?? String(randomInt(1e9))
const count = (option: 'rounds' | 'studios' | 'tabs', otherwise: number) => Number(options[option] ?? otherwise)
const [rounds, members, tabs] = [count('rounds', 10), count('studios', 2), count('tabs', 2)]

/** So many rounds are played on the same works. They begin on the first studio, before anybody shares them. */
const ROUNDS_PER_SERIES = 3

const worksOf = (series: number): (Work & { projectKind: ProjectKind })[] => [
  { projectId: `own${series}`, ownerType: 'personal', projectKind: 'novel' },
  { projectId: `team${series}`, ownerType: 'team', projectKind: 'short-drama' },
]
const ALL_WORKS = Array.from({ length: Math.ceil(rounds / ROUNDS_PER_SERIES) }, (_, series) => worksOf(series)).flat()

const library = () =>
  aPayload(
    {},
    {
      projects: ALL_WORKS.map(({ projectId, projectKind }) =>
        aProject({ id: projectId, title: projectId, projectKind }),
      ),
      workspaces: Object.fromEntries(
        ALL_WORKS.map(({ projectId, projectKind }) => {
          const isDrama = projectKind === 'short-drama'
          const units = ['雨夜', '旧信', '灯塔'].map((name, at) => ({
            volumeId: `${projectId}-v1`,
            outlineItemId: isDrama ? `${projectId}-o${at + 1}` : '',
            title: isDrama ? `第${at + 1}集：${name}` : name,
            content: !isDrama ? `<p>${name}</p>` : at === 0 ? '<p>1-1 夜 内 渡口</p>' : '',
          }))
          const workspace = aWorkspace({
            outlineVolumes: [{ id: `${projectId}-v1`, title: '第一卷' }],
            chapters: units.map((unit, at) => aChapter({ id: `${projectId}-c${at + 1}`, ...unit })),
            outlineItems: isDrama
              ? units.map(({ outlineItemId: id, volumeId, title }) => anOutlineItem({ id, volumeId, title }))
              : [],
            characters: [aCharacter({ id: `${projectId}-hero`, description: '信使' })],
          })
          return [projectId, workspace]
        }),
      ),
    },
  )

interface Scene {
  cloud: CloudProcess
  relays: Relay[]
  /** Those in front have a way of their own to the cloud; the tabs follow. */
  studios: Machine[]
  ledger: Ledger
  pictures: Pictures
  model: LateModel
  /** Uploads and joins that nobody has waited for. */
  underWay: Promise<void>[]
}

/** A relay has another port than the cloud, for which no studio can prove that it may make accounts. */
async function createAccount({ url }: CloudProcess): Promise<void> {
  const { username, password } = TEST_ACCOUNT
  const proof = proveLocally('account', Number(new URL(url).port), username, password)
  const answer = await fetch(`${url}/api/desktop/auth/login`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', [LOCAL_PROOF_HEADER]: proof },
    body: JSON.stringify({ username, password, deviceId: 'converge' }),
  })
  if (!answer.ok) throw new Error(await answer.text())
}

/** One author at several machines, each with a way of its own to the cloud. */
async function addStudio({ cloud, relays, studios }: Scene): Promise<Machine> {
  const relay = await startRelay(() => cloud.url)
  relays.push(relay)
  const workspace = studios.length === 0 ? library() : undefined
  const studio = await Studio.open({ workspace, cloud: { shared: true, url: relay.url }, account: TEST_ACCOUNT })
  studios.push(studio)
  return studio
}

/** What takes its time, while another author may write on the same record. Answers what was done, or nothing. */
async function writeSlowly(scene: Scene, desk: Desk): Promise<string | undefined> {
  const { studios, ledger, model } = scene
  const { author, random, work } = desk
  const act = random.pick(['form', 'form', 'editor', 'editor', 'order', 'answer', 'at once'] as const)
  if (act === 'answer') {
    if (model.thoughts.length === 0) return undefined
    random.pick(model.thoughts).release()
    return 'an answer comes'
  }
  const kind = act === 'editor' ? 'chapter' : 'character'
  const known = ledger.entries.filter((entry) => entry.kind === kind && entry.projectId === work.projectId)
  if (known.length === 0) return undefined
  const entry = random.pick(known)
  // The deletion may still be on its way here, and would take the card from under the author's hand.
  if (act !== 'at once' && entry.writes.at(-1)?.value === undefined) return undefined
  if (act === 'order') return (await askModel(desk, entry, model)) ? 'ask the model' : undefined
  const other = random.pick([...studios.keys()].filter((each) => each !== author))
  const rival: Desk = { ...desk, author: other, studio: studios[other]! }
  async function meanwhile(): Promise<void> {
    if (!(await hasWork(rival))) return
    await change(rival, entry)
    await save(rival)
    await delay(random.between(0, 1500))
  }
  if (act === 'at once') {
    if (!(await hasWork(rival))) return undefined
    const late = delay(random.between(0, 900)).then(() => change(rival, entry))
    await Promise.all([change(desk, entry).then(() => save(desk)), late.then(() => save(rival))])
    return `change a character, and ${other} does so at once`
  }
  const isDone = await (act === 'form' ? fillInForm : typeInEditor)(desk, entry, meanwhile)
  return isDone ? `${act === 'form' ? 'fill in a form' : 'type in the editor'}, and ${other} writes as well` : undefined
}

async function step(scene: Scene, works: readonly Work[], random: Random): Promise<string> {
  const { cloud, relays, studios, ledger } = scene
  const author = random.between(0, studios.length - 1)
  const studio = studios[author]!
  const work = random.pick(works)
  const desk: Desk = { author, studio, ledger, random, work }
  const chance = random.between(1, 100)
  const who = `${author}: `
  if (chance <= 12) {
    const weather = random.pick(WEATHERS)
    relays[author]?.turn(weather)
    return `${who}the connection is ${weather}`
  }
  if (chance <= 16) {
    await cloud.kill()
    await cloud.start()
    return 'the cloud is killed'
  }
  const isHere = await hasWork(desk)
  if (!isHere || chance <= 22) {
    // The author does not wait for it, and whatever fails is made up for in the end.
    scene.underWay.push(takePart(studio, work).catch(() => {}))
    return `${who}${work.projectId}, take part`
  }
  if (chance <= 27) {
    const settled = await Promise.race([settleConflicts(studio, work, random, ledger).catch(() => 0), delay(2000)])
    return `${who}${work.projectId}, settle ${settled || 'no'} conflicts`
  }
  const paused = chance <= 32 && (await pauseOrResume(studio, work))
  if (paused) return `${who}${work.projectId}, ${paused}`
  const drawn = chance > 85 && (await changePictures(desk, scene.pictures))
  const written = chance > 40 && chance <= 80 && (await writeSlowly(scene, desk))
  const done = `${who}${work.projectId}, ${drawn || written || (await editSomething(desk))}`
  if (chance <= 40) {
    const moment = random.between(0, 600)
    const saving = save(desk).catch(() => {})
    await delay(moment)
    await studio.killHost()
    await saving
    ledger.settle(author, false)
    await studio.start()
    return `${done}, killed after ${moment} ms`
  }
  // Some edits are still under way when the next is made.
  if (chance <= 80) await save(desk)
  return done
}

async function playRound(scene: Scene, works: readonly Work[], name: string, story: string[]): Promise<string[]> {
  const { relays, studios, ledger, cloud } = scene
  const random = createRandom(name)
  for (let steps = random.between(10, 20); steps > 0; steps--) story.push(await step(scene, works, random))
  for (const relay of relays) relay.turn('fair')
  await answerAll(scene.model)
  for (const [author, studio] of studios.entries()) await save({ author, studio, ledger })
  await Promise.all(scene.underWay.splice(0))
  await resumeAll(studios, works)
  for (const studio of studios) for (const work of works) await takePart(studio, work)
  const faults = [...(await settle(studios, works, random, ledger)), ...(await noise(studios, works))]
  const holdIn = (texts: string[]) => (value: string) => texts.some((each) => each.includes(value))
  const archive = { holds: holdIn(studios.flatMap(keptTexts)), recalls: holdIn(cloudTexts(cloud)) }
  for (const work of works) {
    if (work.ownerType === 'team') faults.push(...studios.flatMap((studio) => planFaults(studio, work)))
    faults.push(...ledger.faultsIn(work.projectId, readRecords(studios[0]!, work), archive))
    faults.push(...(await pictureFaults(studios, work, scene.pictures, scene.ledger)))
  }
  return faults
}

async function keepTraces({ studios, cloud, ledger }: Scene, story: string[], faults: string[]): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'plotvane-converge-'))
  const databases = studios.map(({ userDataDir }) => join(userDataDir, 'data', 'workspace.db'))
  for (const [index, path] of [...databases, join(cloud.dataDir, 'cloud.db')].entries()) {
    const name = databases[index] ? `studio-${index}` : 'cloud'
    for (const suffix of ['', '-wal'])
      await copyFile(path + suffix, join(folder, `${name}.db${suffix}`)).catch(() => {})
  }
  for (const [index, { page }] of studios.entries())
    await page.screenshot({ path: join(folder, `page-${index}.png`) }).catch(() => {})
  const outputs = studios.map(({ output, pageErrors }) => ({ output, pageErrors }))
  await writeFile(
    join(folder, 'round.json'),
    JSON.stringify({ story, faults, written: ledger.entries, outputs }, null, 2),
  )
  return folder
}

console.log(`Seed ${seed}: ${rounds} rounds with ${members} studios and ${tabs} tabs`)
await ensureBuild()
const model = await startLateModel()
Object.assign(process.env, { PLOTVANE_MODEL_URL: model.url, PLOTVANE_MODEL: 'late' })
const cloud = new CloudProcess(await mkdtemp(join(tmpdir(), 'plotvane-cloud-')))
const ledger = createLedger()
// Planned, and not yet written.
for (const { projectId, ownerType } of ALL_WORKS)
  if (ownerType === 'team')
    for (const episode of ['c2', 'c3']) ledger.add(projectId, 'chapter', `${projectId}-${episode}`)
const scene: Scene = { cloud, relays: [], studios: [], ledger, pictures: [], model, underWay: [] }
let web: Awaited<ReturnType<typeof launchWeb>> | undefined
try {
  await cloud.start()
  await createAccount(cloud)
  while (scene.studios.length < members) await addStudio(scene)
  if (tabs > 0) {
    web = await launchWeb(cloud)
    const browser = await web.openBrowser()
    while (scene.studios.length < members + tabs) scene.studios.push(await openTab(browser, cloud))
  }
  for (let round = 1; round <= rounds && !process.exitCode; round++) {
    const works = worksOf(Math.floor((round - 1) / ROUNDS_PER_SERIES))
    const story: string[] = []
    const faults = await playRound(scene, works, `${seed}/${round}`, story).catch((error) => [errorMessage(error)])
    if (faults.length === 0 && round === rounds) {
      const fresh = await addStudio(scene)
      for (const work of ALL_WORKS) {
        await takePart(fresh, work)
        faults.push(...differences(work, [scene.studios[0]!, fresh]))
      }
    }
    console.log(`Round ${round} ${faults.length > 0 ? 'FAILED' : 'passed'}: ${story.length} steps`)
    if (faults.length === 0) continue
    process.exitCode = 1
    console.log([...story, ...faults.slice(0, 20)].join('\n  '))
    console.log(`Databases, pictures and logs: ${await keepTraces(scene, story, faults)}`)
  }
} finally {
  for (const studio of scene.studios) await studio.dispose()
  await web?.close()
  for (const relay of scene.relays) relay.stop()
  await cloud.kill()
  model.close()
  await rm(cloud.dataDir, { recursive: true, force: true })
}

// Two authors share a drama, and one of them writes on without a connection. Nothing that either has written may be lost.
import { runInThisContext } from 'node:vm'
import { startSharedCloud } from '@main/cloud-sync/testing'
import { temporaryDirectory } from '@main/support/testing'
import { delay } from '@shared/async/waits'
import { chaptersOfBook } from '@shared/chapters/conflict-copy'
import type { ChapterRecord } from '@shared/chapters/types'
import { onTestFinished } from 'vitest'
import { numberEpisodes } from '../converge/edits'
import { createLedger } from '../converge/ledger'
import type { Machine } from '../converge/machines'
import { planFaults } from '../converge/plan'
import { cloudTexts, keptTexts, type Work } from '../converge/records'
import { settle } from '../converge/settle'
import { takePart } from '../converge/sharing'
import { queryIn } from '../converge/studio-database'
import { APP_STORE } from '../harness/interface'
import type { Random } from '../torture/random'
import { Author, Fault, type Steps, settled } from './author'
import { type Host, type Page, startHost } from './host'
import { MADE_STEPS } from './made-steps'
import { plotsIn, sentencesIn } from './marks'
import { checkAll } from './oracles'
import { CHAPTER_STEPS, PLAN_STEPS } from './steps'
import { TALK_STEPS } from './talk-steps'

const MOST_LOOKS = 100
const { storyboard, state, acceptCards } = MADE_STEPS
/** What the other one does. What else is made of a chapter goes to the team with it. */
const OTHERS_STEPS = { ...CHAPTER_STEPS, ...PLAN_STEPS, ...TALK_STEPS, storyboard, state, acceptCards } as Steps

/** The other one's host, and the folder of the cloud between the two. */
export async function startTeam(host: Host) {
  const dataDir = temporaryDirectory()
  const { connect } = await startSharedCloud({ dataDir, record: false })
  const other = startHost()
  onTestFinished(other.close)
  for (const [name, { channels, workspace: store }] of Object.entries({ 甲: host, 乙: other }))
    await connect(name, { channels, store })
  return { host: other, dataDir }
}

/** For those who know studios only by their windows. */
const machineOf = (author: Author) =>
  ({
    userDataDir: author.host.userDataDir,
    page: {
      evaluate: (code: string) =>
        author.page.inside(() => runInThisContext(`(store) => ${code.replace(APP_STORE, 'store')}`)(author.store)),
    },
    call: author.host.channels.invoke,
    query: queryIn(author.host.userDataDir),
  }) as unknown as Machine

export class TeamAuthor extends Author {
  readonly mate: Author

  constructor(
    host: Host,
    page: Page,
    other: Host,
    otherPage: Page,
    readonly cloud: { dataDir: string },
  ) {
    super(host, page, 'short-drama')
    this.mate = new Author(other, otherPage, 'short-drama')
    // Summaries go to the team; the story's state stays with each.
    this.mate.told.summaries = this.told.summaries
    this.writesScenes = this.mate.writesScenes = true
    // No two sentences have the same mark.
    this.mate.serial = 5000
  }

  get work(): Work {
    return { projectId: this.projectId, ownerType: 'team' }
  }

  override async begin(random: Random): Promise<void> {
    await super.begin(random)
    this.store.updateProject(this.projectId, { title: this.projectId })
    for (let episodes = 0; episodes < 3; episodes++) {
      const id = episodes ? this.store.createChapter() : this.store.chapters[0]!.id
      await this.write(id, this.sentences(random, 2, 6))
    }
    await this.save()
    const { mate } = this
    for (const author of [this, mate]) await takePart(machineOf(author), this.work)
    mate.projectId = this.projectId
    await mate.page.inside(async () => {
      await mate.store.initialize()
      await mate.store.openProject(mate.projectId)
      await settled()
    })
    await this.readAll()
    await this.pause(true)
  }

  /** The teammate's connection. */
  async pause(isPaused: boolean): Promise<void> {
    const member = isPaused ? 'pauseWorkspaceCloudSync' : 'resumeWorkspaceCloudSync'
    await this.mate.host.channels.invoke(member, { projectId: this.projectId })
  }

  /** What both have by now is what they mean. */
  async readAll(): Promise<void> {
    for (const author of [this, this.mate])
      await author.page.inside(async () => {
        for (const { id } of author.chapters) author.means(id, await author.read(id))
      })
  }

  override close(): void {
    super.close()
    // The cloud hears only so many at once.
    void this.host.channels.invoke('stopWorkspaceCloudRealtime', { projectId: this.projectId })
    this.mate.close()
  }
}

/** What the other one sees, too, once his page has heard of it. */
const bookOf = (author: Author) =>
  author.page.inside(async () => {
    const told = chaptersOfBook(author.chapters).map(async ({ id, title }) => `${title} {${await author.read(id)}}`)
    return (await Promise.all(told)).join('\n')
  })

/** With the plan. */
const textsOf = (author: Author) =>
  author.page.inside(() => [
    ...author.chapters.flatMap(({ id }) => author.textOf(id)),
    ...author.store.outlineItems.map(({ summary }) => summary),
  ])
const marksIn = (text: string) => [...sentencesIn(text), ...plotsIn(text)]

export const TEAM_STEPS: Steps<TeamAuthor> = {
  meet: {
    weight: 12,
    moves: 'order',
    async run(author, random) {
      const { mate, work } = author
      for (let steps = random.between(1, 4); steps > 0; steps--) {
        const name = random.pick(Object.keys(OTHERS_STEPS))
        author.trail.push(`  the other: ${name}`)
        await mate.page.inside(() => OTHERS_STEPS[name]!.run(mate, random))
        await mate.page.inside(() => mate.save())
      }
      const written = [author, mate].flatMap(textsOf).flatMap(marksIn)
      const plans = [author, mate].map(
        ({ store }) => new Map(store.chapters.map((each) => [each.id, each.outlineItemId])),
      )
      const machines = [author, mate].map(machineOf)
      // From then on the studio sees to it that both can publish.
      for (const machine of machines) await numberEpisodes(machine, work)
      await author.pause(false)
      // Whoever is asked keeps both.
      const keepsBoth = { ...random, pick: () => 'copy' as never }
      const faults = await settle(machines, [work], keepsBoth, createLedger(), { areNumbered: true })
      if (faults.length) throw new Fault('team', faults.join('\n'))
      for (let looks = 1, books = ['', '-']; books[0] !== books[1]; looks++) {
        books = await Promise.all([author, mate].map(bookOf))
        if (looks === MOST_LOOKS) throw new Fault('team-pages', books.join('\n  and\n'))
        await delay(20)
      }
      for (const [at, machine] of machines.entries()) {
        const misled = planFaults(machine, work)
        if (misled.length) throw new Fault('team-plan', [`of the ${at ? 'other' : 'first'}:`, ...misled].join('\n'))
      }
      for (const [at, { store }] of [author, mate].entries()) {
        const isTold = ({ id }: ChapterRecord) => store.outlineItems.some((item) => item.id === plans[at]!.get(id))
        const untied = store.chapters.find((each) => isTold(each) && each.outlineItemId !== plans[at]!.get(each.id))
        if (untied) throw new Fault('team-tie', `${untied.title} tells another plan`)
      }
      await author.readAll()
      // What one of them has deleted can be brought back from the cloud.
      const texts = [...[author, mate].flatMap(textsOf), ...machines.flatMap(keptTexts), ...cloudTexts(author.cloud)]
      const kept = new Set(texts.flatMap(marksIn))
      const lost = written.filter((mark) => !kept.has(mark))
      if (lost.length) throw new Fault('team-lost', lost.join())
      await mate.page.inside(() => checkAll(mate))
      await author.pause(true)
    },
  },
}

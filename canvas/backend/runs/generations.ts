/*
 * Takes a card's generation from the click to the saved result, and publishes to the page what
 * changes on the way. Both submit and resume hand a run to #drive, which picks the generator,
 * gives it a task to report through and saves what it makes; results that are still arriving go on
 * to #receive. The saved output is the state they share: a run is under way only while its request
 * id is the one stored for the card. The work goes on in the background, so its failures are
 * recorded instead of reaching the caller.
 */
import { randomUUID } from 'node:crypto'
import { nowIso } from '@shared/values'
import { whenDiskAllows } from '@shared/workspace/patient-writes'
import type { CardKind } from '../../board/kinds'
import type { CardOutput, CardResult, CardRun } from '../../board/outputs'
import type { Diagnostics } from '../diagnostics'
import type { BoardStore } from '../library/boards'
import type { CanvasSession } from '../session'
import { generateAudio } from './audio'
import { generateImage } from './image'
import { generateOnJimeng, runsOnJimeng } from './jimeng'
import {
  CanceledError,
  failureOf,
  type GenerationResults,
  type GenerationServices,
  type GenerationTask,
  waitingForDisk,
} from './task'
import { awaitArrival, generateVideo } from './video'

const GENERATORS: Record<CardKind, (task: GenerationTask) => Promise<GenerationResults>> = {
  image: generateImage,
  video: generateVideo,
  audio: generateAudio,
}

interface CardPlace {
  chapterId: string
  cardId: string
}

interface GenerationOptions {
  services: GenerationServices
  boards: BoardStore
  session: CanvasSession
  diagnostics: Diagnostics
}

/**
 * One object stands in for every card without output, so changes have to build a new output and
 * must not write into this one.
 */
const EMPTY: CardOutput = { results: [] }
const STOPPED_WAITING = '已停止接收。云端不能撤回生成，可能仍会计费。'

/** Drives everything that cards have asked for, whichever chapter is shown. */
export class Generations {
  readonly #options: GenerationOptions
  /** The videos whose arrival is awaited. */
  readonly #awaited = new Set<string>()
  /** The requests that nobody waits for any more. */
  readonly #givenUp = new Set<string>()
  #hasResumed = false

  constructor(options: GenerationOptions) {
    this.#options = options
  }

  /** Starts what the card asks for. One that is under way is answered instead, so no click pays twice. */
  submit(place: CardPlace): CardRun {
    const { content, outputs } = this.#options.boards.read(place.chapterId)
    const card = content.cards.find(({ id }) => id === place.cardId)
    if (!card) throw new Error('卡片还没有保存，请重试')
    const underWay = outputs[place.cardId]?.run
    if (underWay) return underWay
    const { kind, model } = card
    const run: CardRun = { requestId: randomUUID(), kind, model, startedAt: nowIso(), state: 'sending' }
    // The run has to be stored before #drive starts, since #isUnderWay compares with the stored id
    // and would otherwise drop each report. Only the results are carried over, which clears the
    // failure of an earlier run.
    this.#change(place, ({ results }) => ({ results, run }))
    this.#inBackground(this.#drive(place, run, { card }))
    return run
  }

  /** Takes up what an earlier backend has left under way. */
  resume(): void {
    if (this.#hasResumed) return
    this.#hasResumed = true
    const { boards } = this.#options
    // Card ids seen so far. The size on the left is read before `add` runs: the first card
    // compares 0 with 1 and goes on, and the same card on a second board compares 1 with 1 and is
    // skipped. Otherwise one run would be driven twice.
    const known = new Set<string>()
    for (const chapterId of boards.chapterIds()) {
      for (const [cardId, { run, results }] of Object.entries(boards.read(chapterId).outputs)) {
        const place = { chapterId, cardId }
        // The card can stand on several boards.
        if (known.size === known.add(cardId).size) continue
        // Without a card nothing can be ordered again. Image and Jimeng runs then ask what became
        // of the request id, and audio runs end as lost.
        if (run) this.#inBackground(this.#drive(place, run, {}))
        for (const result of results)
          if (result.arrival === 'pending') this.#inBackground(this.#receive(place, result, false))
      }
    }
  }

  /** Fetches a finished video once more. Nothing is ordered. */
  receiveAgain(place: CardPlace, url: string): void {
    const { results = [] } = this.#options.boards.read(place.chapterId).outputs[place.cardId] ?? {}
    const { account } = results.find((result) => result.url === url) ?? {}
    // Saved as pending before the fetch begins, so that resume finds it if the backend stops in
    // between.
    this.#changeResult(place, url, { arrival: 'pending', message: undefined })
    this.#inBackground(this.#receive(place, { url, account }, true))
  }

  /** What the cloud makes cannot be called back: it is no longer waited for, and may be charged all the same. */
  async cancel(place: CardPlace): Promise<void> {
    const run = this.#runOf(place)
    if (!run) throw new Error('这次生成已经结束')
    // The run is not ended here. The host's next answer says that it was canceled,
    // generateOnJimeng throws a CanceledError, and #drive ends the run.
    if (runsOnJimeng(run)) {
      await this.#options.services.gateway.postJson('/api/v2/jimeng-local/cancel', { requestId: run.requestId })
      return
    }
    // The generator may be in the middle of a request. It learns of this at its next pause, which
    // throws, while the card is free for a new run at once.
    this.#givenUp.add(run.requestId)
    this.#end(place, run, { failure: STOPPED_WAITING, isCanceled: true })
  }

  #runOf(place: CardPlace): CardRun | undefined {
    return this.#outputOf(place).run
  }

  /** The author may have ended the run, and begun another one. */
  #isUnderWay = (place: CardPlace, { requestId }: CardRun) => this.#runOf(place)?.requestId === requestId

  /** The run comes to nothing. */
  #end(place: CardPlace, run: CardRun, outcome: Pick<CardOutput, 'failure' | 'isCanceled'>): void {
    // The new output has no `run`, and that is what ends it. Results of earlier runs stay.
    if (this.#isUnderWay(place, run)) this.#change(place, ({ results }) => ({ results, ...outcome }))
  }

  /** What fails here has met a board that is gone or damaged. It stays under way until the next start. */
  #inBackground(work: Promise<void>): void {
    work.catch((error) => this.#options.diagnostics.record('保存生成状态', error))
  }

  async #drive(place: CardPlace, run: CardRun, { card }: Pick<GenerationTask, 'card'>): Promise<void> {
    const { services, diagnostics } = this.#options
    let current = run
    // The last output that could be read, for `latest` to fall back on.
    let known = this.#outputOf(place)
    const withRun = (output: CardOutput): CardOutput => ({ ...output, run: current })
    const latest = () => {
      try {
        return (known = this.#outputOf(place))
      } catch {
        // A full disk can be read, one that was pulled out cannot.
        return known
      }
    }
    const task: GenerationTask = {
      ...services,
      card,
      // A getter, because `record` replaces `current`. Reading task.run shows the newest state,
      // while a run taken out by destructuring stays as it was then.
      get run() {
        return current
      },
      // `current` changes even when the run is no longer the stored one, so results that come late
      // still get their `madeWith`. This throws when the board cannot be saved; `update` does not
      // throw for that.
      record: (changes) => {
        current = { ...current, ...changes }
        if (this.#isUnderWay(place, run)) this.#change(place, withRun)
      },
      update: (changes) => {
        try {
          task.record(changes)
        } catch (error) {
          // Progress that cannot be saved must not stop a generation that may be paid for. The
          // page is shown the state all the same, though it is not on the disk.
          diagnostics.record('保存生成状态', error)
          this.#show(place, withRun(latest()))
        }
      },
      pause: async (attempt) => {
        await services.pause(attempt)
        if (this.#givenUp.has(run.requestId)) throw new CanceledError(STOPPED_WAITING)
      },
    }
    try {
      const generate = runsOnJimeng(run) ? generateOnJimeng : GENERATORS[run.kind]
      const { results: made, settle } = await generate(task)
      // Read only after the generator is done, since `madeWith` may be recorded while it works.
      const results = made.map((result) => ({ ...result, madeWith: current.madeWith }))
      await whenDiskAllows(() => {
        // Asked anew on each attempt to save, because the author can cancel or start another run
        // while the disk is full.
        const isUnderWay = this.#isUnderWay(place, run)
        // For the run that is under way only the results are written, which removes `run`.
        // Otherwise the stored output is spread first: a canceled run that delivers after all
        // keeps its failure text, and a newer run stays under way. New results go in front of the
        // old ones.
        this.#change(place, (output) => ({ ...(!isUnderWay && output), results: [...results, ...output.results] }))
      }, waitingForDisk(task))
      for (const result of results) if (result.arrival) this.#inBackground(this.#receive(place, result, false))
      // Only after the results are saved, as this lets the cloud drop its copies. A failure here
      // is recorded and does not turn the finished run into a failed one.
      await settle?.().catch((error) => diagnostics.record('报告图片已保存', error))
    } catch (error) {
      const isCanceled = error instanceof CanceledError
      if (!isCanceled) diagnostics.record('生成', error)
      const { update } = task
      // Also for one that was given up, where the task itself waits no more.
      await whenDiskAllows(
        () => this.#end(place, run, { failure: failureOf(error), isCanceled }),
        waitingForDisk({ update, pause: services.pause }),
      )
    }
  }

  async #receive(place: CardPlace, result: Pick<CardResult, 'url' | 'account'>, isRetry: boolean): Promise<void> {
    const { url } = result
    // Nothing is awaited between this check and `add`, so two calls for one address cannot both
    // get through.
    if (this.#awaited.has(url)) return
    this.#awaited.add(url)
    const message = await awaitArrival(this.#options.services, result, isRetry)
    this.#awaited.delete(url)
    // No message means that the video has arrived, and `arrival` is cleared. Otherwise the result
    // stays on the card as failed, with the reason.
    const changes: Partial<CardResult> = message === undefined ? { arrival: undefined } : { arrival: 'failed', message }
    const { pause } = this.#options.services
    await whenDiskAllows(
      () => this.#changeResult(place, url, changes),
      (_, attempt) => pause(attempt),
    )
  }

  #changeResult(place: CardPlace, url: string, changes: Partial<CardResult>): void {
    this.#change(place, (output) => ({
      ...output,
      results: output.results.map((result) => (result.url === url ? { ...result, ...changes } : result)),
    }))
  }

  #change(place: CardPlace, change: (output: CardOutput) => CardOutput): void {
    // Reading, changing and saving happen without an await in between, so two runs that report at
    // the same time cannot overwrite each other's changes.
    const output = change(this.#outputOf(place))
    const { cardId } = place
    // Saving answers with the chapters whose boards are concerned, and the page is told about each
    // of them.
    const boards = this.#options.boards.saveOutput(place.chapterId, cardId, output)
    for (const chapterId of boards) this.#show({ chapterId, cardId }, output)
  }

  #outputOf({ chapterId, cardId }: CardPlace): CardOutput {
    return this.#options.boards.read(chapterId).outputs[cardId] ?? EMPTY
  }

  #show(place: CardPlace, output: CardOutput): void {
    this.#options.session.publish({ type: 'output', ...place, output })
  }
}

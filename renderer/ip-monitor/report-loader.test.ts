import { type Deferred, deferred } from '@shared/async/waits'
import type { IpReport, IpReportQuery } from '@shared/ip-monitor/report'
import { expect, test } from 'vitest'
import { createReportLoader } from './report-loader'

const aReport = (count: number) => ({ count }) as IpReport

function setUp() {
  const asked: { query: IpReportQuery; answer: Deferred<IpReport> }[] = []
  let query: IpReportQuery = {}
  const ask = (next: IpReportQuery) => {
    const answer = deferred<IpReport>()
    asked.push({ query: next, answer })
    return answer.promise
  }
  const loader = createReportLoader(ask, () => query)
  const wish = (next: IpReportQuery, isForced?: boolean) => {
    query = next
    return loader.load(isForced)
  }
  const turn = () => new Promise((resolve) => setTimeout(resolve))
  return { ...loader, asked, wish, turn }
}

test('wishes made while a question is under way become one more, and its answer is dropped', async () => {
  const { asked, wish, turn, report, isLoading } = setUp()
  void wish({ page: 1 })
  void wish({ page: 2 })
  void wish({ page: 3 })
  await turn()
  expect(asked.map(({ query }) => query.page)).toEqual([3])

  void wish({ page: 3 })
  void wish({ page: 4 })
  const done = wish({ page: 5 })
  asked[0]!.answer.resolve(aReport(3))
  await turn()
  expect(report.value).toBeUndefined()
  expect(asked.map(({ query }) => query.page)).toEqual([3, 5])
  void wish({ page: 5 }, true)
  asked[1]!.answer.reject(new Error('overtaken'))
  await turn()
  expect(asked).toHaveLength(3)
  asked[2]!.answer.resolve(aReport(5))
  await done
  expect([report.value?.count, isLoading.value]).toEqual([5, false])
})

test('a failure stands until the next report, and nothing is shown after the page has gone', async () => {
  const { asked, wish, turn, report, failure, dispose } = setUp()
  const failing = wish({})
  await turn()
  asked[0]!.answer.reject(new Error('监控规则无效'))
  await failing
  expect(failure.value).toBe('监控规则无效')
  const next = wish({ page: 2 })
  await turn()
  asked[1]!.answer.resolve(aReport(1))
  await next
  expect(failure.value).toBe('')

  const late = wish({ page: 3 })
  await turn()
  dispose()
  asked[2]!.answer.resolve(aReport(2))
  await late
  expect(report.value?.count).toBe(1)
})

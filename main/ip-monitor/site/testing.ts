// The listing site's list in memory: it filters, pages and stops counting as the real one does.
import type { UnknownRecord } from '@shared/values'

const COUNT_CAP = 10_000

export const listedWork = (id: number, fields: UnknownRecord = {}): UnknownRecord => ({
  ip_id: String(id),
  ip_book_id: `book-${id}`,
  ip_name: `示例作品 ${id}`,
  author_name: '佚名',
  ip_source: 1,
  word_num: (id * 37) % 300_000,
  read_listen_dcnt_14d: id,
  book_score: 9.1,
  ip_rating_count: 12,
  ip_selected_count: 0,
  category_list: '都市,系统',
  first_online_month: '2026-12',
  book_desc: '',
  ip_tier_level: 0,
  ...fields,
})

export interface ListSite {
  /** A test may change it while a scan runs. */
  works: UnknownRecord[]
  /** The addresses asked for, in order. */
  readonly asked: URL[]
  /** The parsed body for an address of the list. */
  answer(address: string): { code: number; data: { ip_list: UnknownRecord[]; total: number; has_more: boolean } }
}

export function createListSite(works: UnknownRecord[]): ListSite {
  const asked: URL[] = []
  return {
    works,
    asked,
    answer(address) {
      const url = new URL(address)
      asked.push(url)
      const bound = (name: string, fallback: number) => Number(url.searchParams.get(name) ?? fallback)
      const monthAfter = url.searchParams.get('on_shelf_month_gt') ?? ''
      const [above, below] = [bound('word_num_gt', -1), bound('word_num_lt', Number.POSITIVE_INFINITY)]
      const found = this.works.filter(
        ({ word_num: words, first_online_month: month }) =>
          String(month) > monthAfter && Number(words) > above && Number(words) < below,
      )
      const size = bound('page_count', 20)
      const end = bound('page_no', 1) * size
      const total = Math.min(found.length, COUNT_CAP)
      return { code: 0, data: { ip_list: found.slice(end - size, end), total, has_more: end < total } }
    },
  }
}

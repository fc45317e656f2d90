import type { Studio } from '../harness/studio'

/** What the author sees of an order: that it is on its way, what it has made, or why there is nothing. */
export interface Finding {
  state: 'under way' | 'made' | 'told'
  message?: string
}

export interface Order {
  find(): Promise<Finding>
  /** For one that is looked for while nobody knows whether it ever arrived: the author gives it up. */
  cancel?(): Promise<unknown>
  /** The author tries to delete what it is for, and answers whether that went. */
  removeRecord(): Promise<boolean>
}

/** Where the author works: the program, or a browser. */
export interface Place
  extends Pick<Studio, 'call' | 'signIn' | 'restart' | 'killHost' | 'killBrowser' | 'ended' | 'start'> {
  /** The work that the orders are for, by default "p1". */
  projectId?: string
}

/** One way of the studio to order what costs money. A new one gets its row in `orders-*.scenario.ts`. */
export interface Road<At extends Place = Studio> {
  begin(): Promise<At>
  /** Makes the place ready to order, and brings back what was ordered before a start. */
  open(at: At): Promise<void>
  order(at: At): Promise<Order>
  /** How many orders were charged until now. */
  charged(at: At): number
  /** Leaves new orders unfinished until the returned function is called. */
  hold(at: At): () => void
  /** Breaks the connection of the next order, before it has arrived or after. */
  breakConnection(at: At, when: 'before' | 'after'): void
  /** Where the studio asks before it quits: quits, waits for the question, and stays. */
  stay?(at: At): Promise<void>
  /** Another account can do nothing for an order, which then says so. */
  isOfAccount?: boolean
}

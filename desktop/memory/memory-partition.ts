/*
 * Plays a browser partition: its cookies, headers, refused origins, cache size and the windows
 * that use it. Tests read and change `state` directly, while the host goes through the methods.
 * Windows and holds both keep the partition in use; each time one of them ends, `forgetWhenUnused`
 * checks whether the cookies without an expiry date may go. Windows come from `createMemoryWindow`
 * and get a `page` on top, which stands for what the site shows.
 */
import { bareDomain, isSentTo } from '../cookies'
import type { Partition, SiteCookie, SiteWindow, SiteWindowOptions } from '../types'
import { createMemoryWindow, type MemoryWindowControls, throughJson } from './memory-window'

export interface MemorySiteWindow extends SiteWindow, MemoryWindowControls {
  readonly options: SiteWindowOptions
  /** What the window shows. `answerCall` plays the functions of the page. */
  readonly page: { address: string; title: string; answerCall: (source: string, args: unknown[]) => unknown }
}

export interface MemoryPartition extends Partition {
  windows(): MemorySiteWindow[]
  openWindow(options: SiteWindowOptions): Promise<MemorySiteWindow>
  readonly state: {
    cookies: SiteCookie[]
    userAgent: string
    headers: { origins: string[]; headers: Record<string, string> }[]
    /**
     * Origins from every `refuse` call in one flat list.
     */
    refused: string[]
    holds: number
    cacheBytes: number
  }
}

const USER_AGENT =
  'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/150.0.0.0 Safari/537.36'

/** A partition without a browser, for tests of the host. Like a real one it forgets passing cookies once unused. */
export function createMemoryPartition(name: string): MemoryPartition {
  const windows = new Set<MemorySiteWindow>()
  const state: MemoryPartition['state'] = {
    cookies: [],
    userAgent: USER_AGENT,
    headers: [],
    refused: [],
    holds: 0,
    cacheBytes: 0,
  }
  let opened = 0

  function forgetWhenUnused() {
    // Cookies go only when no window is open and no hold is left. With one window and one hold,
    // closing the window keeps them and releasing the hold drops them.
    if (!windows.size && !state.holds) state.cookies = state.cookies.filter(({ expirationDate }) => expirationDate)
  }
  return {
    name,
    state,
    windows: () => [...windows],
    isOpen: () => windows.size > 0,
    async openWindow(options) {
      const page: MemorySiteWindow['page'] = {
        address: options.address,
        title: options.title ?? '',
        answerCall: () => undefined,
      }
      const answer = (channel: string, payload: unknown) => {
        // A window without a bridge still has `invoke`, but calling it rejects with this error.
        if (!options.bridge) throw new Error('This page has no bridge')
        return options.bridge.answer(channel, payload, window)
      }
      const onClosed = () => {
        // Has to come before the check below, or the last window would still count as a user of
        // the partition.
        windows.delete(window)
        forgetWhenUnused()
      }
      const window: MemorySiteWindow = {
        ...createMemoryWindow(`${name}-${++opened}`, answer, onClosed),
        options,
        page,
        // Reads `page` at each call, so both `navigate` and a test that sets `page.address` itself
        // show here. No event is emitted for either.
        address: () => page.address,
        navigate(address) {
          page.address = address
        },
        async setTitle(title) {
          page.title = title
        },
        // Arguments and result each pass through JSON, so `answerCall` gets copies and whatever
        // JSON cannot carry is lost, as it would be between two processes.
        callFunction: async (source, ...args) =>
          throughJson(
            await page.answerCall(
              source,
              args.map((value) => throughJson(value)),
            ),
          ),
      }
      windows.add(window)
      return window
    },
    async hold() {
      state.holds++
      let released = false
      return async () => {
        // A second call must not lower the count again, or it would end somebody else's hold: with
        // two holds, releasing one of them twice leaves 1, not 0.
        if (!released) state.holds--
        released = true
        forgetWhenUnused()
      }
    },
    userAgent: async () => state.userAgent,
    setUserAgent(userAgent) {
      state.userAgent = userAgent
    },
    // Without an address it gives every cookie of the partition.
    cookies: async (address) => state.cookies.filter((cookie) => !address || isSentTo(cookie, new URL(address))),
    async setCookies(cookies) {
      // Each cookie given replaces the stored one of the same name, path and domain.
      const others = state.cookies.filter((known) => !cookies.some((cookie) => isSameCookie(cookie, known)))
      // The date is in seconds and `Date.now()` in milliseconds. A cookie without a date gets
      // Infinity and so never counts as expired.
      const isExpired = ({ expirationDate = Infinity }: SiteCookie) => expirationDate * 1000 < Date.now()
      // An expired cookie has already pushed out its stored twin and is not added itself, so
      // setting a cookie with a past date deletes it.
      state.cookies = [...others, ...cookies.filter((cookie) => !isExpired(cookie))]
    },
    addHeaders(origins, headers) {
      const rule = { origins, headers }
      state.headers.push(rule)
      return () => {
        // Compares the rule object itself, so when equal rules were added twice, each undo removes
        // just its own.
        state.headers = state.headers.filter((known) => known !== rule)
      }
    },
    refuse(origins) {
      state.refused = [...state.refused, ...origins]
      return () => {
        state.refused = state.refused.filter((known) => !origins.includes(known))
      }
    },
    getCacheSize: async () => state.cacheBytes,
    async clearCache() {
      state.cacheBytes = 0
    },
  }
}

/**
 * The bare domain ignores letter case and a leading dot, so `.Example.com` and `example.com` name
 * the same cookie.
 */
const isSameCookie = (a: SiteCookie, b: SiteCookie) =>
  a.name === b.name && a.path === b.path && bareDomain(a) === bareDomain(b)

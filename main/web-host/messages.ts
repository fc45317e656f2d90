import type { EventMember, RequestMember } from '@shared/channels'

/** A member of `platformApi` as a browser's page calls it. */
export interface PageCall {
  pageId: string
  member: RequestMember
  request?: unknown
  /** Of a whole load its name, of a save the load that its workspace was built on. */
  loadId?: string
  /** Files of this machine that answer the open dialog, should the channel bring one up. */
  chosenFiles?: string[]
}

export interface PageAnswer {
  /** The envelope in JSON, as it goes on to the browser. A library takes half the time as bytes that it takes as text. */
  json: Buffer
  /** What the channel wrote where a save dialog would have asked, in a folder that belongs to the caller. */
  savedFiles: string[]
  /** How many times the host has told the pages of changed works. A load says so of itself, in its answer. */
  workspaceChanges?: number
  /** How many times in all, with those of this page. These events have left before the answer. */
  changesBefore: number
}

export interface PageEvent {
  member: EventMember
  /** The payload. */
  json: string
  /** Set when the event is for one page only. */
  pageId?: string
  exceptPageId?: string
  /** Set when it tells of changed works: how many times that makes. */
  workspaceChanges?: number
}

export type ToWebHost =
  | { type: 'start'; userDataDir: string; cloudUrl: string; deviceId: string; login: unknown }
  | { type: 'call'; id: number; call: PageCall }
  | { type: 'close-page'; pageId: string }
  | { type: 'stop' }

export type FromWebHost =
  /** Of an answer's JSON. The answer itself comes after its pieces, with the rest. */
  | { type: 'piece'; id: number; piece: Buffer }
  | { type: 'answer'; id: number; answer: PageAnswer }
  | { type: 'failed'; id: number; error: string }
  | { type: 'event'; event: PageEvent }

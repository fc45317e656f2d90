/*
 * Holds the styles shared by the Jimeng card and the LibTV guide, and the event by which both tell
 * the page that its model sources may have changed.
 */
import { make } from './dom'

/**
 * Every selector starts at `.vq-guide`, so the rest of the page keeps its look. The last rule is
 * needed because a `display` set by a class, such as the page's own for buttons, would otherwise
 * beat the `hidden` attribute.
 */
const LOOK = `
.vq-guide { display: grid; gap: 8px; justify-items: start; width: 100%; }
.vq-guide h3, .vq-guide p, .vq-guide ol { margin: 0; }
.vq-guide ol { display: grid; gap: 4px; padding-left: 20px; list-style: decimal; }
.vq-guide code { padding: 0 4px; border-radius: 4px; background: var(--vane-bg-weak, #f2f0ec); }
.vq-guide .vq-note { color: var(--vane-text-secondary, #57524c); }
.vq-guide .vq-row { display: flex; flex-wrap: wrap; align-items: center; gap: 8px; }
.vq-guide label { display: grid; gap: 4px; width: 100%; }
.vq-guide [data-tone] { color: var(--vane-text-secondary, #57524c); }
.vq-guide [data-tone="success"] { color: var(--vane-success, #2f6b3f); }
.vq-guide [data-tone="warning"] { color: var(--vane-warning, #8a5a00); }
.vq-guide [data-tone="danger"] { color: var(--vane-danger, #b3261e); }
.vq-guide button[data-tone="warning"] { border-color: currentColor; }
.vq-guide [hidden] { display: none; }`

/** The page's own classes dress buttons and fields. */
export const addSettingsLook = () => document.head.append(make('style', {}, LOOK))

/**
 * Sent on `window` and without details: a listener has to read the sources anew.
 */
export const notifyModelSourcesChanged = () => window.dispatchEvent(new Event('wrentide:model-sources-changed'))

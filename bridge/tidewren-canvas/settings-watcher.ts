/*
 * Puts two cards and their look into the settings once the document is parsed, then watches the
 * whole document and installs the cards again when a change may concern the settings. Repeated
 * calls go through one frame-limited function.
 */
import type { AskHost } from './ask-host'
import { oncePerFrame, whenParsed } from './dom'
import { installJimengSettingsCard } from './jimeng-card'
import { installLibTvSettingsGuide } from './libtv-guide'
import { addSettingsLook } from './settings-look'

const SETTINGS = '[data-wrentide-settings], [data-wrentide-settings-owned], [data-wrentide-source-vendor]'
/** It changes with every movement on the canvas. */
const DRAWING_AREA = '#canvas-background'

const holdsSettings = (node: Node) =>
  node instanceof Element && (node.matches(SETTINGS) || node.querySelector(SETTINGS) !== null)

/**
 * A change outside the drawing area counts whatever it is. Inside it, one counts only when an
 * added node is or holds settings, so a stroke that adds plain shapes triggers nothing.
 */
function concernsSettings({ target, addedNodes }: MutationRecord): boolean {
  const isDrawing = target instanceof Element && target.closest(DRAWING_AREA) !== null
  return !isDrawing || [...addedNodes].some(holdsSettings)
}

/** Keeps the two cards in the settings, which the page redraws. */
export function watchTidewrenSettings(ask: AskHost): void {
  function installCards(): void {
    installJimengSettingsCard(ask)
    installLibTvSettingsGuide()
  }
  const installSoon = oncePerFrame(installCards)

  whenParsed(() => {
    addSettingsLook()
    installCards()
    new MutationObserver((records) => records.some(concernsSettings) && installSoon()).observe(document, {
      subtree: true,
      childList: true,
    })
  })
}

/*
 * Rewrites product names in the page's texts, attributes and title, and hides chosen surfaces and
 * links. The whole body is treated once after parsing; from then on a MutationObserver collects
 * what was added or changed, and one pass per frame works through it. The pass's own writes are
 * observed too, but a rewritten text no longer matches, so the next pass writes nothing and the
 * cycle ends.
 */
import { withOwnNames } from './brand-names'
import { oncePerFrame, whenParsed } from './dom'

const ATTRIBUTES = ['aria-label', 'title', 'alt', 'placeholder']
const WITH_ATTRIBUTES = [...ATTRIBUTES.map((name) => `[${name}]`), 'a[href]'].join()
/** What the author writes is saved as it stands in the page. */
const EDITABLE = '[contenteditable]:not([contenteditable="false"])'
/**
 * Texts below these elements stay untouched: code, styles, what is typed into a field, the video
 * player and editable content.
 */
const KEPT_TEXTS = `script, style, noscript, textarea, [data-wrentide-video-player="true"], ${EDITABLE}`
const FOREIGN_HOST = /tidewren/i

const HIDDEN_SURFACES = [
  '[data-wrentide-resource-links="true"]',
  '[data-wrentide-account-center-slot="true"]',
  '[data-wrentide-update-overlay="true"]',
  '[data-wrentide-source-vendor="即梦 CLI"]',
  '.tidewren-account-center',
  '.tidewren-feedback-center',
  '.wrentide-update-overlay',
].join()

function hide(element: HTMLElement): void {
  element.hidden = true
  element.setAttribute('aria-hidden', 'true')
}

function rewriteText(node: Node): void {
  // A collected node may have left the page before the frame comes; without a parent element there
  // is nothing to judge it by.
  if (!node.parentElement || node.parentElement.closest(KEPT_TEXTS)) return
  const text = withOwnNames(node.nodeValue ?? '')
  // Writing only on a difference is what keeps the observer from setting off pass after pass.
  if (text !== node.nodeValue) node.nodeValue = text
}

function rewriteElement(element: Element): void {
  if (element instanceof HTMLAnchorElement && FOREIGN_HOST.test(element.hostname)) hide(element)
  // Attributes inside editable content stay as they are, like its text.
  if (element.closest(EDITABLE)) return
  for (const name of ATTRIBUTES) {
    const value = element.getAttribute(name)
    const own = value && withOwnNames(value)
    if (own && own !== value) element.setAttribute(name, own)
  }
}

function rewriteSubtree(root: Node): void {
  if (!(root instanceof Element)) {
    rewriteText(root)
    return
  }
  // `querySelectorAll` finds descendants only, so the root is added by hand, and it is matched
  // separately against the hidden surfaces below.
  for (const element of [root, ...root.querySelectorAll(WITH_ATTRIBUTES)]) rewriteElement(element)
  const surfaces = root.querySelectorAll<HTMLElement>(HIDDEN_SURFACES)
  for (const surface of surfaces) hide(surface)
  if (root instanceof HTMLElement && root.matches(HIDDEN_SURFACES)) hide(root)
  const texts = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) rewriteText(texts.currentNode)
}

function rewriteTitle(): void {
  const title = withOwnNames(document.title)
  if (title !== document.title) document.title = title
}

/** Gives the page the product's own name, wherever it shows another, and hides what leads to other products. */
export function installVqCanvasBranding(): void {
  // Sets, so that a node touched many times before the frame is treated once.
  const added = new Set<Node>()
  const changed = new Set<Node>()
  let hasTitleChanged = true

  const pass = oncePerFrame(() => {
    if (hasTitleChanged) rewriteTitle()
    // Attribute records name an element, character data records a text node; neither calls for a
    // walk through the subtree.
    for (const node of changed) node instanceof Element ? rewriteElement(node) : rewriteText(node)
    for (const node of added) rewriteSubtree(node)
    hasTitleChanged = false
    // Clearing afterwards loses nothing: observer callbacks cannot run until this pass has
    // returned, so its own changes are collected for the next one.
    changed.clear()
    added.clear()
  })

  function collect(records: MutationRecord[]): void {
    for (const { type, target, addedNodes } of records) {
      // The title's text lies below `head`, so any change there leads to a fresh look at the
      // title.
      if (document.head.contains(target)) hasTitleChanged = true
      else if (type !== 'childList') changed.add(target)
      for (const node of addedNodes) added.add(node)
    }
    pass()
  }

  whenParsed(() => {
    document.documentElement.dataset.vqCanvas = 'true'
    // The observer reports only later changes; what is already in the body has to be queued here.
    added.add(document.body)
    pass()
    new MutationObserver(collect).observe(document, {
      subtree: true,
      childList: true,
      characterData: true,
      attributeFilter: [...ATTRIBUTES, 'href'],
    })
  })
}

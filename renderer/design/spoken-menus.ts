import { announce } from './announcements'

const ROLES = [
  ['.n-dropdown-menu', 'menu'],
  ['.n-dropdown-option-body', 'menuitem'],
  ['.n-base-select-menu', 'listbox'],
  ['.n-base-select-option', 'option'],
] as const
const POINTED = '.n-dropdown-option-body--pending, .n-base-select-option--pending'

/**
 * The kit's menus and drop-down lists have no roles, and while they are open the focus stays on what opened them. This
 * gives them their roles and says which entry the keys have come to.
 */
export function speakMenusInUse(): void {
  let last: Element | undefined
  document.addEventListener('keyup', () => {
    const pointed = [...document.querySelectorAll(POINTED)].findLast((entry) => entry.checkVisibility())
    if (pointed === last) return
    last = pointed
    if (!pointed) return
    for (const [part, role] of ROLES) for (const element of document.querySelectorAll(part)) element.role = role
    announce(pointed.textContent.trim())
  })
}

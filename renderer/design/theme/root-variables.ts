import { getThemePreset } from '@shared/design/theme-presets'
import { mix } from './colours'
import { getDarkModePreset, getSignals, lightPreset } from './presets'

/** Every `--vane-*` colour variable for the chosen theme and mode, as the root element carries them. */
export function createRootVariables(theme = 'ocean', dark = false, darkStyle = 'nord'): Record<string, string> {
  const p = getThemePreset(theme)
  const s = dark ? getDarkModePreset(darkStyle) : lightPreset
  const c = getSignals(theme, dark)
  const glass = (onDark: number) => (dark ? `rgba(255, 255, 255, ${onDark / 100})` : `rgba(0, 0, 0, ${onDark / 200})`)
  const soft = dark ? mix(p.primary, s.primarySoftBase, 0.18) : p.softBackground
  return {
    '--vane-bg-body': s.bgBody,
    '--vane-bg-weak': s.bgWeak,
    '--vane-bg-surface': s.bgSurface,
    '--vane-bg-surface-hover': s.bgSurfaceHover,
    '--vane-bg-sidebar': s.bgSidebar,
    '--vane-bg-mix': s.bgMix,
    '--vane-sidebar-border': s.sidebarBorder,
    '--vane-border': s.border,
    '--vane-border-strong': s.borderStrong,
    '--vane-border-control': c.control,
    '--vane-text-primary': s.textPrimary,
    '--vane-text-secondary': s.textSecondary,
    '--vane-text-hint': s.textHint,
    '--vane-shadow-sm': s.shadowSm,
    '--vane-shadow-md': s.shadowMd,
    '--vane-shadow-lg': s.shadowLg,
    '--vane-primary': p.primary,
    '--vane-primary-hover': p.primaryHover,
    '--vane-primary-pressed': p.primaryPressed,
    '--vane-primary-soft': soft,
    '--vane-on-primary': '#ffffff',
    '--vane-accent-text': c.accent,
    '--vane-focus': c.accent,
    '--vane-veil': dark ? '#0d1016' : '#1c1917',
    '--vane-glass-04': glass(4),
    '--vane-glass-06': glass(6),
    '--vane-glass-08': glass(8),
    '--vane-glass-10': glass(10),
    '--vane-glass-12': glass(12),
    '--vane-page': dark ? s.bgBody : '#fdfcfa',
    '--vane-ink': dark ? '#e3e7ee' : '#1f1b18',
    '--vane-pencil': c.pencil,
    '--vane-pencil-rule': mix(c.pencil, s.bgSurface, 0.5),
    '--vane-pencil-wash': mix(c.pencil, dark ? s.bgBody : '#fdfcfa', dark ? 0.1 : 0.07),
    '--vane-success': c.success,
    '--vane-warning': c.warning,
    '--vane-danger': c.danger,
    '--vane-success-soft': mix(c.success, s.bgSurface, 0.1),
    '--vane-danger-soft': mix(c.danger, s.bgSurface, 0.1),
  }
}

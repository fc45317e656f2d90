import { getThemePreset } from '@shared/design/theme-presets'

/** The colours of one look of the window: everything except the accent. */
interface SurfacePreset {
  bgBody: string
  bgWeak: string
  bgSurface: string
  bgSurfaceHover: string
  bgSidebar: string
  sidebarBorder: string
  textPrimary: string
  textSecondary: string
  textHint: string
  primarySoftBase: string
  border: string
  borderStrong: string
  shadowSm: string
  shadowMd: string
  shadowLg: string
  bgMix: string
}

interface DarkModePreset extends SurfacePreset {
  name: string
  label: string
  description: string
}

export const lightPreset: SurfacePreset = {
  bgBody: '#f8f7f4',
  bgWeak: '#f2f0ec',
  bgSurface: '#ffffff',
  bgSurfaceHover: '#f4f2ee',
  bgSidebar: '#f0eeea',
  sidebarBorder: '#dedad3',
  textPrimary: '#1c1917',
  textSecondary: '#57524c',
  textHint: '#6b665f',
  primarySoftBase: '#ffffff',
  border: '#e4e1da',
  borderStrong: '#c4beb4',
  shadowSm: '0 1px 2px rgba(41, 37, 33, 0.06)',
  shadowMd: '0 0 0 1px rgba(41, 37, 33, 0.06), 0 6px 20px rgba(41, 37, 33, 0.12)',
  shadowLg: '0 0 0 1px rgba(41, 37, 33, 0.06), 0 20px 56px rgba(41, 37, 33, 0.22)',
  bgMix: '#ffffff',
}

export const darkPresets: Record<string, DarkModePreset> = {
  nord: {
    name: 'nord',
    label: '北境',
    description: '低对比的蓝灰，适合夜里久坐。',
    bgBody: '#2e3440',
    bgWeak: '#2a2f3a',
    bgSurface: '#363d4b',
    bgSurfaceHover: '#3c4453',
    bgSidebar: '#2a2f3a',
    sidebarBorder: '#20242d',
    textPrimary: '#eceff4',
    textSecondary: '#c5ccd8',
    textHint: '#a6b0c1',
    primarySoftBase: '#363d4b',
    border: '#414959',
    borderStrong: '#5a657a',
    shadowSm: '0 1px 2px rgba(0, 0, 0, 0.24)',
    shadowMd: '0 0 0 1px rgba(0, 0, 0, 0.32), 0 8px 24px rgba(0, 0, 0, 0.36)',
    shadowLg: '0 0 0 1px rgba(0, 0, 0, 0.36), 0 24px 64px rgba(0, 0, 0, 0.5)',
    bgMix: '#2e3440',
  },
}

/** Colours with a meaning of their own. They read at 4.5:1 on every surface of their mode. */
const signals = {
  light: {
    pencil: '#4c6175',
    success: '#2f6b3f',
    warning: '#855608',
    danger: '#b0342a',
    control: '#8b857a',
  },
  dark: {
    pencil: '#b4c6d8',
    success: '#a9c794',
    warning: '#e6c583',
    danger: '#eda8ac',
    control: '#8390a8',
  },
}

export const getDarkModePreset = (name: string): DarkModePreset => darkPresets[name] ?? darkPresets.nord!

export function getSignals(theme: string, dark: boolean) {
  const mode = dark ? 'dark' : 'light'
  return { ...signals[mode], accent: getThemePreset(theme).text[mode] }
}

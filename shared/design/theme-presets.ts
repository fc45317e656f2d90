/** The accent that the user chose. Its fills are the same in light and dark, its text is not. */
interface ThemePreset {
  label: string
  primary: string
  primaryHover: string
  primaryPressed: string
  softBackground: string
  /** Reads at 4.5:1 on every surface of its mode. */
  text: { light: string; dark: string }
}

export const themePresets: Record<string, ThemePreset> = {
  ocean: {
    label: '海蓝',
    primary: '#1668b0',
    primaryHover: '#2377c1',
    primaryPressed: '#10538f',
    softBackground: '#dbe8f4',
    text: { light: '#125a9a', dark: '#92c5f0' },
  },
  forest: {
    label: '松青',
    primary: '#1f7363',
    primaryHover: '#29826f',
    primaryPressed: '#175a4d',
    softBackground: '#d9ebe6',
    text: { light: '#19614f', dark: '#8fd0bd' },
  },
  plum: {
    label: '黛紫',
    primary: '#7a4a9c',
    primaryHover: '#8a5aad',
    primaryPressed: '#643b81',
    softBackground: '#ece2f2',
    text: { light: '#6c3f8c', dark: '#d0b0e6' },
  },
}

export const getThemePreset = (name: string): ThemePreset => themePresets[name] ?? themePresets.ocean!

import { shallowRef } from 'vue'

/** The preset's name, whether it is dark, and the name of the dark style. */
export type Look = readonly [theme: string, dark: boolean, darkStyle: string]

/** What the author tries in the settings. It takes the place of the stored look until it is saved or dropped. */
export const triedLook = shallowRef<Look>()

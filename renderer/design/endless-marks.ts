/**
 * The browser moves these marks together, and measures an unbroken run of them anew for each of its lines. A model that
 * has lost its way writes thousands, and would hold the window for minutes.
 */
export const ENDLESS_MARKS = /[、。，．〈-】〔-〟（）［］｛｝]{500}/

/** A colour of the theme for the canvas, which knows no custom properties. */
export const themeColour = (token: string, fallback: string) =>
  getComputedStyle(document.documentElement).getPropertyValue(token).trim() || fallback

export const ratingColours = () => ({
  again: themeColour('--danger-color', '#dc2626'),
  hard: themeColour('--color-palette-d8a13c', '#d8a13c'),
  good: themeColour('--success-color', '#16a34a'),
  easy: themeColour('--color-indigo-500', '#5f69c6'),
})

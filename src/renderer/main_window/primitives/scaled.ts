const USUAL_FONT_PX = 16;
const SCALE = Number.parseFloat(getComputedStyle(document.documentElement).fontSize) / USUAL_FONT_PX;

/** For sizes that are counted in pixels: they grow with the text where somebody has set the browser to a larger font. */
export const scaled = (px: number): number => Math.round(px * SCALE);

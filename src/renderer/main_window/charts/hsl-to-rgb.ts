const HSL_COLOR = /hsl\(\s*([\d.]+)[,\s]+([\d.]+)%?[,\s]+([\d.]+)%?\s*\)/;

/** The first `hsl(…)` color in a text as red, green and blue from 0 to 255, for what draws on a canvas. */
export function hslToRgb(text: string): [red: number, green: number, blue: number] | undefined {
  const match = HSL_COLOR.exec(text);
  if (!match) return undefined;
  const hue = Number(match[1]) / 360;
  const saturation = Number(match[2]) / 100;
  const lightness = Number(match[3]) / 100;
  if (![hue, saturation, lightness].every(Number.isFinite)) return undefined;
  if (saturation === 0) return [toByte(lightness), toByte(lightness), toByte(lightness)];
  const high =
    lightness < 0.5 ? lightness * (1 + saturation) : lightness + saturation - lightness * saturation;
  const low = 2 * lightness - high;
  const channel = (turn: number) => toByte(shareAt(turn, low, high));
  return [channel(hue + 1 / 3), channel(hue), channel(hue - 1 / 3)];
}

function shareAt(turn: number, low: number, high: number): number {
  const t = turn < 0 ? turn + 1 : turn > 1 ? turn - 1 : turn;
  if (t < 1 / 6) return low + (high - low) * 6 * t;
  if (t < 1 / 2) return high;
  if (t < 2 / 3) return low + (high - low) * (2 / 3 - t) * 6;
  return low;
}

const toByte = (share: number): number => Math.round(share * 255);

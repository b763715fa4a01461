/** What a page asked for a window that it wanted to open; only what it named. */
export interface WindowFeatures {
  width?: number;
  height?: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  maxWidth?: number;
  maxHeight?: number;
  resizable?: boolean;
  fullscreen?: boolean;
  maximizable?: boolean;
  minimizable?: boolean;
}

const NUMBERS = new Set(["width", "height", "x", "y", "minWidth", "minHeight", "maxWidth", "maxHeight"]);
const SWITCHES = new Set(["resizable", "fullscreen", "maximizable", "minimizable"]);

/** Reads a text like "width=800,resizable=yes". */
export function parseWindowFeatures(text = ""): WindowFeatures {
  const features: Record<string, number | boolean> = {};
  for (const item of text.split(",")) {
    const [name = "", value = ""] = item.split("=").map((part) => part.trim());
    if (NUMBERS.has(name)) features[name] = Number.parseInt(value, 10);
    else if (SWITCHES.has(name)) features[name] = ["yes", "1", "true"].includes(value);
  }
  return features;
}

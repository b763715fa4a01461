export interface ImageStyle {
  width?: number;
  height?: number;
  borderRadius?: number;
}

/** In pixels; a browser's text has 16 of them in its usual size. */
const PIXELS_PER_UNIT: ReadonlyMap<string, number> = new Map([
  ["", 1],
  ["px", 1],
  ["pt", 96 / 72],
  ["pc", 16],
  ["in", 96],
  ["cm", 96 / 2.54],
  ["mm", 96 / 25.4],
  ["em", 16],
  ["rem", 16],
]);

/** What the `style` of a picture says of its size. */
export function parseImageStyle(style: unknown): ImageStyle {
  const found: ImageStyle = {};
  if (typeof style !== "string") return found;
  for (const declaration of style.split(";")) {
    const colon = declaration.indexOf(":");
    if (colon < 0) continue;
    const property = declaration.slice(0, colon).trim().toLowerCase();
    const value = declaration.slice(colon + 1).trim();
    if (property === "width" || property === "height") {
      found[property] = parseCssLength(value) ?? found[property];
    } else if (property === "border-radius") {
      found.borderRadius = parseCssLength(value.split(/\s/, 1)[0]!) ?? found.borderRadius;
    }
  }
  return found;
}

/** A length in pixels, if it doesn't depend on what surrounds the picture. */
export function parseCssLength(text: string): number | undefined {
  const [, number, unit = ""] = /^(\d+(?:\.\d+)?|\.\d+)([a-z]*)$/i.exec(text) ?? [];
  const pixels = PIXELS_PER_UNIT.get(unit.toLowerCase());
  return number === undefined || pixels === undefined ? undefined : Number(number) * pixels;
}

export function parseDimensionAttribute(value: unknown): number | undefined {
  return parseCssLength(String(value ?? "").trim());
}

import type { Element } from "hast";

const WHITE_SPACE = /white-space:\s*([a-z-]+)/i;

/** Whether a reader sees the lines of the element's source. Nothing where that is up to the elements around it. */
export function keepsLines({ tagName, properties: { style } }: Element): boolean | undefined {
  if (tagName === "pre") return true;
  const rule = typeof style === "string" ? WHITE_SPACE.exec(style)?.[1]?.toLowerCase() : undefined;
  if (rule === undefined || rule === "inherit") return undefined;
  return rule.startsWith("pre") || rule === "break-spaces";
}

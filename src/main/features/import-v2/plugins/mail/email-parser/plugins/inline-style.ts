import type { Element } from "hast";

/** The declarations of an element's style attribute. The last of a name holds. */
export function readInlineStyle({ properties }: Element): ReadonlyMap<string, string> {
  const declarations = new Map<string, string>();
  if (typeof properties.style !== "string") return declarations;
  for (const declaration of properties.style.split(";")) {
    const colon = declaration.indexOf(":");
    if (colon < 0) continue;
    const value = declaration.slice(colon + 1).replace("!important", "");
    declarations.set(declaration.slice(0, colon).trim(), value.trim());
  }
  return declarations;
}

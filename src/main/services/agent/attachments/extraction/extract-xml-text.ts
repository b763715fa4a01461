const ENTITIES = [
  ...([
    ["&lt;", "<"],
    ["&gt;", ">"],
    ["&amp;", "&"],
    ["&quot;", '"'],
    ["&#39;", "'"],
  ] as const),
] as const;

/** The texts of all elements with this name, one a line. Reading them so takes large documents no second tree. */
export function extractXmlText(xml: string, elementName: string): string {
  const elements = new RegExp(`<(${elementName})(?:\\s[^<>]*)?>([^<]*)</\\1>`, "g");
  const texts: string[] = [];
  for (const [, , characters = ""] of xml.matchAll(elements)) {
    const text = characters.trim();
    if (text) texts.push(decodeXmlEntities(text));
  }
  return texts.join("\n");
}

export function decodeXmlEntities(text: string): string {
  return ENTITIES.reduce((decoded, [entity, character]) => decoded.replaceAll(entity, character), text);
}

const ENTITIES = [
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&amp;", "&"],
  ["&quot;", '"'],
  ["&#39;", "'"],
] as const;

/** A single word can be made of many texts. Before and after a paragraph, another line begins. */
const ELEMENTS = /<(a:t)(?:\s[^<>]*)?>([^<]*)<\/\1>|<(?:\w+:)?(tab)\b|<\/?(?:a:(?:p|br))(?=[\s/>])/g;

/** The texts of a slide, line by line. Reading them so takes large ones no second tree. */
export function extractXmlText(xml: string): string {
  const lines: string[] = [];
  let current = "";
  const endLine = () => {
    const trimmed = current.trim();
    if (trimmed) lines.push(decodeXmlEntities(trimmed));
    current = "";
  };
  for (const [, textElement, characters, tab] of xml.matchAll(ELEMENTS)) {
    if (textElement) current += characters;
    else if (tab) current += "\t";
    else endLine();
  }
  endLine();
  return lines.join("\n");
}

export function decodeXmlEntities(text: string): string {
  return ENTITIES.reduce((decoded, [entity, character]) => decoded.replaceAll(entity, character), text);
}

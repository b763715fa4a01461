const ENTITIES = [
  ["&lt;", "<"],
  ["&gt;", ">"],
  ["&amp;", "&"],
  ["&quot;", '"'],
  ["&#39;", "'"],
] as const;

/** What elements are called, as patterns. */
export interface TextElements {
  /** One of many that a single word can be made of. */
  readonly text: string;
  /** Before and after it, another line begins. */
  readonly line: string;
}

/** The texts of a document, line by line. Reading them so takes large documents no second tree. */
export function extractXmlText(xml: string, { text, line }: TextElements): string {
  const elements = new RegExp(
    `<(${text})(?:\\s[^<>]*)?>([^<]*)</\\1>|<(?:\\w+:)?(tab)\\b|</?(?:${line})(?=[\\s/>])`,
    "g",
  );
  const lines: string[] = [];
  let current = "";
  const endLine = () => {
    const trimmed = current.trim();
    if (trimmed) lines.push(decodeXmlEntities(trimmed));
    current = "";
  };
  for (const [, textElement, characters, tab] of xml.matchAll(elements)) {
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

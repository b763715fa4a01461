/** A piece of text between an opening tag and its closing tag. */
export interface TaggedSection {
  readonly start: number;
  /** Just after the closing tag. */
  readonly end: number;
  /** As written. */
  readonly tagName: string;
  readonly attributes: string;
  readonly body: string;
}

export type SectionFinder = (text: string, isTag?: (offset: number) => boolean) => TaggedSection[];

/** Matches the opening tags of these names, whatever their case. */
export function openingTagPattern(tagNames: readonly string[]): RegExp {
  const names = tagNames.map(escapeName).join("|");
  return new RegExp(`<(${names})(\\s(?:[^<>"']|"[^"<]*"|'[^'<]*')*)?>`, "gi");
}

/** Makes a search for sections with these tag names, in the order of the text. Sections don't nest. */
export function sectionFinder(tagNames: readonly string[]): SectionFinder {
  if (tagNames.length === 0) return () => [];
  const openingTag = openingTagPattern(tagNames);
  const closingTags = new Map(
    tagNames.map((name) => [name.toLowerCase(), new RegExp(`</${escapeName(name)}\\s*>`, "gi")]),
  );

  return (text, isTag = () => true) => {
    const sections: TaggedSection[] = [];
    // Once no closing tag follows, none follows a later opening tag either: each is looked for in vain only once.
    const unclosed = new Set<string>();
    openingTag.lastIndex = 0;
    for (let opening = openingTag.exec(text); opening; opening = openingTag.exec(text)) {
      const [tag, tagName = "", attributes = ""] = opening;
      const name = tagName.toLowerCase();
      if (unclosed.has(name) || !isTag(opening.index)) continue;
      const closingTag = closingTags.get(name)!;
      const bodyStart = opening.index + tag.length;
      closingTag.lastIndex = bodyStart;
      const closing = closingTag.exec(text);
      if (!closing) {
        unclosed.add(name);
        continue;
      }
      openingTag.lastIndex = closingTag.lastIndex;
      const body = text.slice(bodyStart, closing.index);
      sections.push({ start: opening.index, end: closingTag.lastIndex, tagName, attributes, body });
    }
    return sections;
  };
}

function escapeName(name: string): string {
  return name.replace(/\W/g, "\\$&");
}

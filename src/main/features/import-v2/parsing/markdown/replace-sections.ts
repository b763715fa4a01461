/*
 * Swaps tagged sections in a tree for nodes that a builder makes of them. One function cuts a
 * node's value at its sections and keeps the rest around them; the other replaces a paragraph as a
 * whole. Both change the parent's children in place.
 */
import type { Parents, Root, RootContent } from "mdast";
import { SKIP, visit } from "unist-util-visit";
import type { SectionFinder, TaggedSection } from "./tagged-sections.ts";

export type SectionNodeBuilder = (section: TaggedSection) => RootContent;

/** Puts nodes in place of the sections in the nodes of one type. What stands around them stays. */
export function replaceSections(
  tree: Root,
  type: "html" | "text",
  findSections: SectionFinder,
  build: SectionNodeBuilder,
): void {
  visit(tree, type, (node, index, parent) => {
    if (!parent || index === undefined) return;
    const { value } = node as { value: string };
    const sections = findSections(value);
    if (sections.length === 0) return;
    const pieces: RootContent[] = [];
    const addRest = (start: number, end?: number) => {
      const rest = value.slice(start, end);
      // White space between HTML sections means nothing and is dropped; in text it separates words
      // and is kept.
      if (type === "text" ? rest : rest.trim()) pieces.push({ type, value: rest });
    };
    let position = 0;
    for (const section of sections) {
      addRest(position, section.start);
      pieces.push(build(section));
      position = section.end;
    }
    addRest(position);
    (parent as Parents).children.splice(index, 1, ...pieces);
    // Goes on behind the pieces. For `a <t>b</t> c` at index 0 these are three, so the next index
    // is 3 and the rest is not searched again.
    return [SKIP, index + pieces.length];
  });
}

/** Puts a node in place of each paragraph that is nothing but a section. */
export function replaceSectionParagraphs(
  tree: Root,
  findSections: SectionFinder,
  build: SectionNodeBuilder,
): void {
  visit(tree, "paragraph", (node, index, parent) => {
    const [text, ...others] = node.children;
    if (!parent || index === undefined || text?.type !== "text" || others.length > 0) return;
    const [section] = findSections(text.value);
    // A paragraph with words around its section, or with a second section, stays for
    // `replaceSections`.
    if (!section || text.value.slice(0, section.start).trim() || text.value.slice(section.end).trim()) return;
    parent.children[index] = build(section);
  });
}

/*
 * Replaces references in a markdown tree by what they refer to. `resolveReferences` works from the
 * definitions in the text itself, while `footnotePass` links footnote signs to blocks named in a
 * note's metadata. As a caller's pass, the latter runs first in `parseMarkdown`, so the signs it
 * has linked are no longer references when the former looks for them.
 */
import type {
  Definition,
  FootnoteDefinition,
  FootnoteReference,
  ListItem,
  PhrasingContent,
  Root,
  Text,
} from "mdast";
import { visit } from "unist-util-visit";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { footnotesOf } from "../../shared/markdown/used-definitions.ts";
import { buildInternalUri } from "../build-internal-uri.ts";
import type { MarkdownPass } from "./markdown-pass.ts";

/** Has `[text][name]` and `![alt][name]` lead to what the text defines, and gives footnotes the signs of a book. */
export function resolveReferences(tree: Root): void {
  const definitions = new Map<string, Definition>();
  visit(tree, "definition", (node) => {
    // Of several definitions with one name the first counts, as in markdown.
    if (!definitions.has(node.identifier)) definitions.set(node.identifier, node);
  });
  visit(tree, (node, index, parent) => {
    if (!parent || index === undefined) return;
    if (node.type === "linkReference" || node.type === "imageReference") {
      const { url = "", title } = definitions.get(node.identifier) ?? {};
      // The link takes over the same array of children. The walk goes on through the old node, so
      // an image reference inside the link is still replaced in that array.
      parent.children[index] =
        node.type === "linkReference"
          ? { type: "link", url, title, children: node.children }
          : { type: "image", url, title, alt: node.alt };
    } else if (node.type === "footnoteReference") {
      // The sign has no link here, just the footnote's name in superscript.
      parent.children[index] = raise(node, textOf(node));
    } else if (node.type === "footnoteDefinition") {
      parent.children[index] = toLabelledItem(node);
    }
  });
}

/** Has the signs of footnotes lead to the blocks that hold these, and numbers both. */
export function footnotePass(metadata: PlainRecord | undefined): MarkdownPass {
  const used = new Map(footnotesOf(metadata).map((footnote) => [footnote.name, footnote]));
  return (tree) => {
    const [note] = tree.children;
    const ownNumber = metadata?.footnoteNumber;
    // Stands before the return below, so a footnote that has no footnotes of its own still gets
    // its number.
    if (ownNumber && note?.type === "footnoteDefinition")
      tree.children[0] = toLabelledItem(note, `${ownNumber}`);
    // Without used footnotes, no definitions were added and no sign can be linked.
    if (used.size === 0) return;
    // They were only added for the parser to know the signs.
    tree.children = tree.children.filter(
      (node) => node.type !== "footnoteDefinition" || node.children.length > 0 || !used.has(node.identifier),
    );
    visit(tree, "footnoteReference", (node, index, parent) => {
      const footnote = used.get(node.identifier);
      // A sign that the metadata does not know is left as it is.
      if (!parent || index === undefined || !footnote) return;
      const { target_uid: uid, number } = footnote;
      const url = buildInternalUri(metadata?.datastoreId, "block", uid);
      parent.children[index] = raise(node, { type: "link", url, children: [textOf(node, number)] });
    });
  };
}

type Footnote = FootnoteReference | FootnoteDefinition;

const nameOf = ({ label, identifier }: Footnote): string => label ?? identifier;

const textOf = (footnote: Footnote, sign: number | string = nameOf(footnote)): Text => ({
  type: "text",
  value: String(sign),
});

/**
 * The name goes onto the sign as well as onto the item made by `toLabelledItem`, so that the two
 * can be matched even when the shown number differs from the name.
 */
const raise = (footnote: Footnote, child: PhrasingContent): PhrasingContent =>
  Object.assign({ type: "superscript" as const, children: [child] }, { footnote: nameOf(footnote) });

/**
 * The label is the footnote's name unless a number is given, as for a block that is itself a
 * footnote. The item shares the definition's array of children, so references replaced in there
 * later show up in the item too.
 */
function toLabelledItem(footnote: FootnoteDefinition, label = nameOf(footnote)): ListItem {
  const item = { type: "listItem" as const, children: footnote.children };
  return Object.assign(item, { ordered: true, label, footnote: nameOf(footnote) });
}

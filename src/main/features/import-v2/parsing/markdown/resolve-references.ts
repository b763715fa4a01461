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
import type { PlainRecord } from "../../../../libs/parse-record.ts";
import { footnotesOf } from "../../shared/markdown/used-definitions.ts";
import { buildInternalUri } from "../build-internal-uri.ts";
import type { MarkdownPass } from "./markdown-pass.ts";

/** Has `[text][name]` and `![alt][name]` lead to what the text defines, and gives footnotes the signs of a book. */
export function resolveReferences(tree: Root): void {
  const definitions = new Map<string, Definition>();
  visit(tree, "definition", (node) => {
    if (!definitions.has(node.identifier)) definitions.set(node.identifier, node);
  });
  visit(tree, (node, index, parent) => {
    if (!parent || index === undefined) return;
    if (node.type === "linkReference" || node.type === "imageReference") {
      const { url = "", title } = definitions.get(node.identifier) ?? {};
      parent.children[index] =
        node.type === "linkReference"
          ? { type: "link", url, title, children: node.children }
          : { type: "image", url, title, alt: node.alt };
    } else if (node.type === "footnoteReference") {
      parent.children[index] = raise(node, textOf(node));
    } else if (node.type === "footnoteDefinition") {
      parent.children[index] = toLabelledItem(node);
    }
  });
}

/** Has the signs of footnotes lead to the blocks that hold these. */
export function footnotePass(metadata: PlainRecord | undefined): MarkdownPass {
  const uids = new Map(footnotesOf(metadata).map(({ name, target_uid }) => [name, target_uid]));
  return (tree) => {
    if (uids.size === 0) return;
    // They were only added for the parser to know the signs.
    tree.children = tree.children.filter(
      (node) => node.type !== "footnoteDefinition" || node.children.length > 0 || !uids.has(node.identifier),
    );
    visit(tree, "footnoteReference", (node, index, parent) => {
      const uid = uids.get(node.identifier);
      if (!parent || index === undefined || uid === undefined) return;
      const url = buildInternalUri(metadata?.datastoreId, "block", uid);
      parent.children[index] = raise(node, { type: "link", url, children: [textOf(node)] });
    });
  };
}

type Footnote = FootnoteReference | FootnoteDefinition;

const nameOf = ({ label, identifier }: Footnote): string => label ?? identifier;

const textOf = (footnote: Footnote): Text => ({ type: "text", value: nameOf(footnote) });

const raise = (footnote: Footnote, child: PhrasingContent): PhrasingContent =>
  Object.assign({ type: "superscript" as const, children: [child] }, { footnote: nameOf(footnote) });

function toLabelledItem(footnote: FootnoteDefinition): ListItem {
  const name = nameOf(footnote);
  const item = { type: "listItem" as const, children: footnote.children };
  return Object.assign(item, { ordered: true, label: name, footnote: name });
}

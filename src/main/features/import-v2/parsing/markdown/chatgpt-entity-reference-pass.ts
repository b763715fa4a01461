/*
 * Turns the entity references in ChatgGPT text into entityReference nodes that show a name.
 * protectEntityReferences works on the raw text and so belongs before Markdown is parsed, whereas
 * the pass works on the finished tree. Both share the pattern for bare references; the pass also
 * knows the marked ones. What readEntity cannot read stays text.
 */
import type { Literal } from "mdast";
import { findAndReplace } from "mdast-util-find-and-replace";
import { protectText } from "../../../../../../shared/markdown/protected-text.ts";
import {
  BARE_ENTITY,
  type ChatgptEntity,
  MARKED_ENTITY,
  readEntity,
} from "../../../../../../shared/reading/chatgpt-signs.ts";
import type { MarkdownPass } from "./markdown-pass.ts";
import type { RenderedNodeData } from "./rendered-node-data.ts";

export interface ChatgptEntityReferencePassOptions {
  /** When false, only the name stays in the text. */
  readonly preserveOriginal?: boolean;
}

export interface EntityReferenceNode extends Literal {
  type: "entityReference";
  category: string;
  name: string;
  index?: number;
  data: RenderedNodeData & { datasource: "chatgpt"; platform: Record<string, unknown> };
}

declare module "mdast" {
  interface PhrasingContentMap {
    entityReference: EntityReferenceNode;
  }
  interface RootContentMap {
    entityReference: EntityReferenceNode;
  }
}

/** Names such as M*A*S*H would otherwise be torn apart as markdown. */
export function protectEntityReferences(text: string): string {
  // The plain search for the word spares other texts the regular expression.
  return text.includes("entity") ? text.replace(BARE_ENTITY, protectText) : text;
}

export function chatgptEntityReferencePass({
  preserveOriginal = true,
}: ChatgptEntityReferencePassOptions = {}): MarkdownPass {
  // When the original is not wanted, this passes false, and the value of the node becomes the name
  // alone.
  const replace = (match: string, category: string, name: string, index?: string) =>
    toEntityReference(readEntity(category, name, index), preserveOriginal && match);
  return (tree) =>
    findAndReplace(tree, [
      [MARKED_ENTITY, replace],
      [BARE_ENTITY, replace],
    ]);
}

function toEntityReference(
  entity: ChatgptEntity | undefined,
  original: string | false,
): EntityReferenceNode | false {
  // A reference without a usable name, such as one with a blank in its place, gives false, so
  // findAndReplace leaves it as written.
  if (!entity) return false;
  const { category, name, index } = entity;
  // An index of 0 is still written, as "0", because only undefined leaves data-index out.
  return {
    type: "entityReference",
    value: original || name,
    ...entity,
    data: {
      datasource: "chatgpt",
      platform: { type: "chatgpt", syntaxType: "entity-reference", ...entity, parsedAt: Date.now() },
      hName: "span",
      hProperties: {
        className: ["entity-reference"],
        "data-category": category,
        "data-name": name,
        ...(index !== undefined && { "data-index": String(index) }),
        "data-platform": "chatgpt",
      },
    },
  };
}

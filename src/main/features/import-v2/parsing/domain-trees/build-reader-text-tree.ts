import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import type { EnmlNode } from "./enml-node.ts";
import { parseEnml } from "./parse-enml.ts";

const EMBEDDED = new Set(["iframe", "video", "audio"]);

/** The texts of saved articles are HTML. What the user has highlighted and written there is not. */
export function buildReaderTextTree(text: string, metadata: PlainRecord | undefined): ParsedTree | undefined {
  const source = metadata?.processed_data;
  if (!isRecord(source) || source.blockType !== "content") return undefined;
  const tree = parseEnml(text);
  return { ...tree, ast: withLinksToPlayers(tree.ast as EnmlNode) };
}

/** What an article plays stays on the web. */
function withLinksToPlayers(node: EnmlNode): EnmlNode {
  const address = node.attributes?.src;
  if (EMBEDDED.has(node.name ?? "") && typeof address === "string") {
    const text: EnmlNode = { type: "enmlText", value: address };
    const link = { type: "enmlElement", name: "a", attributes: { href: address }, children: [text] } as const;
    return { type: "enmlElement", name: "p", children: [link] };
  }
  return node.children ? { ...node, children: node.children.map(withLinksToPlayers) } : node;
}

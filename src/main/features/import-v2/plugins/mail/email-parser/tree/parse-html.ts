import type { Element, Root, RootContent } from "hast";
import { fromHtml } from "hast-util-from-html";
import { messageOf } from "../../../../../../libs/message-of.ts";
import { createDefaultContext } from "../email-metadata.ts";
import { EmailParserError } from "../email-parser-error.ts";
import { limitNesting } from "./limit-nesting.ts";

declare module "hast" {
  interface RootData {
    metadata?: object;
    processingResult?: object;
  }
}

/** The tree of a whole HTML document, which may be written as badly as mails are. */
export function parseHtml(html: string): Root {
  const document = readDocument(html);
  return { type: "root", children: document.children.map(toPlainNode), data: createRootData() };
}

function readDocument(html: string): Root {
  try {
    return fromHtml(limitNesting(html));
  } catch (error) {
    throw new EmailParserError("parsing_error", `Failed to parse HTML: ${messageOf(error)}`, {
      originalError: error,
    });
  }
}

/** Without its place in the source, and without the content of templates, which no mail program shows. */
function toPlainNode<Node extends RootContent>(node: Node): Node;
function toPlainNode(node: RootContent): RootContent {
  switch (node.type) {
    case "element":
      return toPlainElement(node);
    case "text":
    case "comment":
      return { type: node.type, value: node.value };
    case "doctype":
      return { type: "doctype" };
    default:
      throw new EmailParserError(
        "malformed_html",
        `Invalid AST structure: unknown kind of node "${(node as { type: unknown }).type}"`,
      );
  }
}

function toPlainElement({ tagName, properties, children }: Element): Element {
  return { type: "element", tagName, properties, children: children.map(toPlainNode) };
}

/** Travels with the tree. What a run finds out is kept apart from it. */
function createRootData() {
  return {
    metadata: {
      patterns: [],
      context: createDefaultContext(),
      processingInfo: { pluginsExecuted: [], warnings: [], errors: [] },
      contentMetrics: {
        totalNodes: 0,
        textNodes: 0,
        elementNodes: 0,
        linkCount: 0,
        imageCount: 0,
        wordCount: 0,
        complexityScore: 0,
      },
      qualityMetrics: { structureScore: 0, accessibilityScore: 0, completenessScore: 0, securityScore: 100 },
    },
    processingResult: { success: true, pluginResults: [], warnings: [], errors: [] },
  };
}

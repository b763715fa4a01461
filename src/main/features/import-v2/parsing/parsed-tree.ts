import type { SyntaxNode } from "./syntax-node.ts";

export type TreeType = "MDAST" | "HAST" | "XMLAST" | "ENMLAST" | "DomainAST" | "ClaudeAST";

/** A syntax tree of any kind, and what made it. */
export interface ParsedTree {
  readonly type: TreeType;
  readonly ast: SyntaxNode;
  readonly tool: string;
  /** Which source's builder made a domain tree, where that matters. */
  readonly domain?: string;
}

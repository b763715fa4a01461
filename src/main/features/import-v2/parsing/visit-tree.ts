/*
 * Walks the syntax trees of several parsers with one kind of visitor. The type of the parsed tree
 * picks the walker, and each walker calls the visitor on a node before it goes to the children.
 * Claude's trees mix two walkers: their own structure is walked here, and markdown inside them is
 * handed to the unist walk.
 */
import type { Nodes as HastNodes } from "hast";
import type { Nodes as MdastNodes } from "mdast";
import { visit } from "unist-util-visit";
import type { ParsedTree } from "./parsed-tree.ts";
import type { SyntaxNode } from "./syntax-node.ts";

/** The root has neither index nor parent. */
export type TreeVisitor = (node: SyntaxNode, index?: number, parent?: SyntaxNode) => void;

interface XmlNode {
  readonly nodeType?: number;
  readonly childNodes?: ArrayLike<XmlNode>;
}

const XML_ELEMENT = 1;

/**
 * A tree of a type not listed here is passed over without a call to the visitor.
 */
export function visitTree({ type, ast }: ParsedTree, visitor: TreeVisitor): void {
  if (type === "MDAST" || type === "HAST") visitUnist(ast, visitor);
  else if (type === "XMLAST") visitXml(ast, visitor);
  else if (type === "ClaudeAST") visitClaudeAst(ast, visitor);
  else if (type === "DomainAST" || type === "ENMLAST") visitChildren(ast, visitor);
}

/** Passes over everything but elements. */
export function visitXml(node: SyntaxNode, visitor: TreeVisitor, index?: number, parent?: SyntaxNode): void {
  // The starting node is visited whatever its nodeType; only children are filtered.
  visitor(node, index, parent);
  // Positions count all child nodes, not just elements: an element after one text node gets index
  // 1. Array.from is needed since childNodes may be only array-like.
  for (const [position, child] of Array.from((node as XmlNode).childNodes ?? []).entries()) {
    if (child.nodeType === XML_ELEMENT) visitXml(child as SyntaxNode, visitor, position, node);
  }
}

export function visitChildren(
  node: SyntaxNode,
  visitor: TreeVisitor,
  index?: number,
  parent?: SyntaxNode,
): void {
  visitor(node, index, parent);
  // Read after the visitor has run, so children that it replaces are the ones walked.
  if (!Array.isArray(node.children)) return;
  for (const [position, child] of node.children.entries()) visitChildren(child, visitor, position, node);
}

/** The markdown inside the tree is visited as a tree of its own. */
export function visitClaudeAst(
  node: SyntaxNode,
  visitor: TreeVisitor,
  index?: number,
  parent?: SyntaxNode,
): void {
  visitor(node, index, parent);
  if (!Array.isArray(node.children)) return;
  if (node.type === "claudeMarkdownContent") {
    // The made-up root is itself visited, without index or parent, and is the parent that the top
    // markdown nodes report. It shares the children array, so a splice there also changes the
    // original node.
    visitUnist({ type: "root", children: node.children }, visitor);
    // Without this, the same children would be visited a second time below.
    return;
  }
  for (const [position, child] of node.children.entries()) visitClaudeAst(child, visitor, position, node);
}

function visitUnist(root: SyntaxNode, visitor: TreeVisitor): void {
  // What a visitor returns would steer the walk.
  visit(root as MdastNodes | HastNodes, (node, index, parent) => {
    // Kept as a statement without return: a false would end the walk and a number would move it to
    // that index.
    visitor(node, index, parent);
  });
}

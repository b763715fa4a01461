import type { SyntaxNode } from "../syntax-node.ts";

/** Any node of the trees that are built in code. Each type has fields of its own. */
export interface DomainNode extends SyntaxNode {
  readonly children?: readonly DomainNode[];
  readonly [field: string]: unknown;
}

export const textNode = (value: string): DomainNode => ({ type: "text", value });

export const parentNode = (type: string, ...children: readonly DomainNode[]): DomainNode => ({
  type,
  children,
});

export const linkNode = (url: string, ...children: readonly DomainNode[]): DomainNode => ({
  type: "link",
  url,
  children,
});

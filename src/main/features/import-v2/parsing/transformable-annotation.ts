import type { AnnotationRecord } from "./annotation-record.ts";
import type { SyntaxNode } from "./syntax-node.ts";

/** What a view of a parsed block shows of a node that only some platforms have. */
export interface CustomNodeInfo {
  readonly type: string;
  readonly value: string;
  readonly position?: object | undefined;
  readonly metadata: Readonly<Record<string, unknown>>;
}

/** The static side of a class that turns syntax nodes of some kind into annotations. */
export interface TransformableAnnotation {
  readonly type: string;
  readonly vendorPrefix: string;
  canTransform?(node: SyntaxNode): boolean;
  fromASTNode?(node: SyntaxNode, start: number, end: number): AnnotationRecord | null;
  isCustomNode?(node: SyntaxNode): boolean;
  extractForUI?(node: SyntaxNode): CustomNodeInfo | null;
  isContainer?(): boolean;
}

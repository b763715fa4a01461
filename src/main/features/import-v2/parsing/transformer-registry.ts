/*
 * Keeps one ordered list of transformers and answers each question about a syntax node from a
 * single one of them. The lookups all go through findTransformer, and no later transformer is
 * tried when the chosen one gives nothing. Modules that register as they load do so once, so
 * importing them again after clear doesn't refill the list.
 */
import type { AnnotationRecord } from "./annotation-record.ts";
import type { SyntaxNode } from "./syntax-node.ts";
import type { CustomNodeInfo, TransformableAnnotation } from "./transformable-annotation.ts";

const transformers: TransformableAnnotation[] = [];

/** The transformers of this thread. The first one that accepts a node transforms it, whatever its source. */
export const TransformerRegistry = {
  register(transformer: TransformableAnnotation): void {
    // A transformer registered again keeps its first place.
    if (!transformers.includes(transformer)) transformers.push(transformer);
  },

  registerAll(added: Iterable<TransformableAnnotation>): void {
    for (const transformer of added) TransformerRegistry.register(transformer);
  },

  canTransform(node: SyntaxNode): boolean {
    return TransformerRegistry.findTransformer(node) !== null;
  },

  findTransformer(node: SyntaxNode): TransformableAnnotation | null {
    for (const transformer of transformers) {
      // A transformer without canTransform is never chosen.
      if (transformer.canTransform?.(node)) return transformer;
    }
    return null;
  },

  transform(node: SyntaxNode, start: number, end: number): AnnotationRecord | null {
    return TransformerRegistry.findTransformer(node)?.fromASTNode?.(node, start, end) ?? null;
  },

  isCustomNode(node: SyntaxNode): boolean {
    return TransformerRegistry.findTransformer(node)?.isCustomNode?.(node) ?? false;
  },

  extractCustomNodeForUI(node: SyntaxNode): CustomNodeInfo | null {
    return TransformerRegistry.findTransformer(node)?.extractForUI?.(node) ?? null;
  },

  getRegistered(): TransformableAnnotation[] {
    // A copy, so that callers can't change the order.
    return [...transformers];
  },

  clear(): void {
    transformers.length = 0;
  },

  count(): number {
    return transformers.length;
  },
};

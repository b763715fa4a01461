/*
 * Builds the classes that turn syntax nodes into annotation records, each from a short definition
 * instead of handwritten static methods. The three exported functions differ just in the base
 * class they pass on; defineAnnotation returns an anonymous class to be extended. Its static
 * methods share one test of whether a node is accepted.
 */
import { BlockAnnotation, InlineAnnotation, ObjectAnnotation } from "./annotation.ts";
import type { AnnotationRecord } from "./annotation-record.ts";
import { vendorAnnotationType } from "./annotation-types.ts";
import type { SyntaxNode } from "./syntax-node.ts";
import type { CustomNodeInfo } from "./transformable-annotation.ts";
import { withoutAbsent } from "./without-absent.ts";

/** How syntax nodes become annotations of one type. */
interface AnnotationDefinition<Node extends SyntaxNode> {
  readonly type: string;
  /** The type of the nodes, or a test where that is not enough. */
  readonly accepts: string | ((node: Node) => boolean);
  /** Members that are undefined are left out. */
  readonly attributes?: (node: Node) => Record<string, unknown>;
  /** Whether only some platforms have such nodes. */
  readonly isCustom?: boolean;
  readonly forUI?: (node: Node) => Pick<CustomNodeInfo, "value" | "metadata">;
}

/**
 * One object serves all records of definitions without attributes; it is frozen so that a write
 * through one record can't change the others.
 */
const NO_ATTRIBUTES: AnnotationRecord["attributes"] = Object.freeze({});

/** `class Strong_Mark extends inlineAnnotation({ type: "strong", accepts: "strong" }) {}` */
export function inlineAnnotation<Node extends SyntaxNode>(definition: AnnotationDefinition<Node>) {
  return defineAnnotation(InlineAnnotation, definition);
}

export function blockAnnotation<Node extends SyntaxNode>(definition: AnnotationDefinition<Node>) {
  return defineAnnotation(BlockAnnotation, definition);
}

export function objectAnnotation<Node extends SyntaxNode>(definition: AnnotationDefinition<Node>) {
  return defineAnnotation(ObjectAnnotation, definition);
}

function defineAnnotation<Node extends SyntaxNode>(
  Kind: typeof BlockAnnotation,
  { type, accepts, attributes, isCustom = false, forUI }: AnnotationDefinition<Node>,
) {
  // Records carry the vendor's form of the type, whereas the static type of the class keeps the
  // plain name.
  const recordType = vendorAnnotationType(type);
  const isAccepted = typeof accepts === "string" ? (node: Node) => node.type === accepts : accepts;

  return class extends Kind {
    static override readonly type = type;

    static canTransform(node: SyntaxNode): boolean {
      return isAccepted(node as Node);
    }

    /**
     * Makes a record of whatever node it is given, so canTransform must have been asked before.
     */
    static fromASTNode(node: SyntaxNode, start: number, end: number): AnnotationRecord {
      const found = attributes ? withoutAbsent(attributes(node as Node)) : NO_ATTRIBUTES;
      return { type: recordType, start, end, attributes: found };
    }

    static isCustomNode(node: SyntaxNode): boolean {
      return isCustom && isAccepted(node as Node);
    }

    /**
     * Undefined when the definition has no forUI, so callers must check that it exists; it returns
     * null for a node that is not accepted.
     */
    static readonly extractForUI =
      forUI &&
      ((node: SyntaxNode): CustomNodeInfo | null =>
        isAccepted(node as Node)
          ? { type: node.type, position: node.position, ...forUI(node as Node) }
          : null);
  };
}

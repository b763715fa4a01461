/*
 * Describes the input of the Roam marks and objects in one flat shape instead of one type per node
 * kind. Since nothing in it is required, code that reads a field has to supply its own fallback.
 */
import type { SyntaxNode } from "../../syntax-node.ts";

/** What the nodes of Roam's syntax tell. Each kind has some of the fields. */
export interface RoamSyntaxNode extends SyntaxNode {
  readonly value?: string;
  readonly tag?: string;
  readonly isMultiWord?: boolean;
  readonly pageName?: string;
  readonly blockUid?: string;
  readonly componentName?: string;
  readonly componentType?: string;
  /**
   * Null is allowed beside undefined, so a default in destructuring wouldn't catch it.
   */
  readonly componentValue?: string | null;
  readonly parameters?: Readonly<Record<string, unknown>>;
  readonly color?: string;
  readonly uri?: string;
  readonly url?: string;
  readonly alt?: string;
  readonly title?: string;
  readonly embedTarget?: string;
  readonly embedType?: string;
  readonly reference?: string;
  readonly alias?: string;
  readonly displayText?: string;
  readonly target?: string;
  readonly targetType?: string;
  readonly isInternal?: boolean;
  readonly key?: string;
  readonly data?: {
    readonly datastoreId?: string;
    readonly platform?: {
      /**
       * color, isInternal and targetType also exist on the node itself; for color and targetType
       * the transformers ask the node first.
       */
      readonly searchable?: boolean;
      readonly hierarchical?: boolean;
      readonly normalizedPageName?: string;
      readonly bidirectional?: boolean;
      readonly transclusion?: boolean;
      readonly color?: string;
      readonly highlightColor?: string;
      readonly isInternal?: boolean;
      readonly targetType?: string;
      readonly rawValue?: string;
      /**
       * The three keys are required but may be undefined.
       */
      readonly valueContains?: Readonly<Record<"tags" | "wikilinks" | "text", boolean | undefined>>;
    };
  };
}

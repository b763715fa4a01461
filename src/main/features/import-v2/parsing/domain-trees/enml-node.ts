import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { SyntaxNode } from "../syntax-node.ts";

/** Of notes: an element, or a text. */
export interface EnmlNode extends SyntaxNode {
  readonly type: "enmlElement" | "enmlText";
  readonly name?: string;
  readonly attributes?: Readonly<PlainRecord>;
  readonly children?: readonly EnmlNode[];
  readonly value?: string;
}

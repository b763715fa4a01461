import type { TransformContext } from "../transform-context.ts";
import type { AnnotationAttributes, TransformAnnotation } from "../transform-rule.ts";
import { MarkdownRule } from "./markdown-rule.ts";
import { indentLines, noteLabelIn, numberIn } from "./rule-basics.ts";

const BOX = /^(?=\[[ xX]\](?:\s|$))/;

/** An item with its marker, and everything else in it aligned with its text. */
export class MarkdownListItemRule extends MarkdownRule {
  constructor() {
    super({ type: "list_item", description: "Items of lists", group: "container" });
  }

  override transform(
    { attributes }: TransformAnnotation,
    children: readonly string[],
    context: TransformContext,
  ) {
    const noteLabel = noteLabelIn(attributes);
    const text = (noteLabel ? `${noteLabel}: ` : "") + children.join("").replace(/(?<!\n)\n+$/, "");
    const depth = numberIn(attributes, "depth") ?? context.currentBlock.depth;
    const indentation = "  ".repeat(depth);
    const marker = noteLabel ? "- " : markerOf(attributes);
    const isTask = attributes.markerType === "checkbox";
    // The box of a task is text of the item, so what lies in it is aligned with the box.
    const alignment = indentation + " ".repeat(isTask ? 2 : marker.length);
    const item = isTask ? text : text.replace(BOX, "\\");
    return { output: `${indentLines(item, indentation + marker, alignment)}\n` };
  }
}

function markerOf(attributes: AnnotationAttributes): string {
  switch (attributes.markerType) {
    case "number":
      return `${numberIn(attributes, "listOrder") ?? 1}. `;
    case "checkbox":
      return attributes.isChecked === true ? "- [x] " : "- [ ] ";
    default:
      return "- ";
  }
}

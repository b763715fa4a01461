import type { TransformContext } from "../transform-context.ts";
import type { AnnotationAttributes, TransformAnnotation } from "../transform-rule.ts";
import { MarkdownRule } from "./markdown-rule.ts";
import { indentLines, itemNumberIn, noteLabelIn, numberIn } from "./rule-basics.ts";

const FOOTNOTE_INDENTATION = " ".repeat(4);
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
    if (typeof attributes.footnote === "string") {
      const note = children.join("").replace(/\n+$/, "");
      return { output: `${indentLines(note, `[^${attributes.footnote}]: `, FOOTNOTE_INDENTATION)}\n` };
    }
    const { marker, name } = markItem(attributes);
    const text = name + children.join("").replace(/(?<!\n)\n+$/, "");
    const depth = numberIn(attributes, "depth") ?? context.currentBlock.depth;
    const indentation = "  ".repeat(depth);
    const isTask = attributes.markerType === "checkbox";
    // The box of a task is text of the item, so what lies in it is aligned with the box.
    const alignment = indentation + " ".repeat(isTask ? 2 : marker.length);
    const item = isTask ? text : text.replace(BOX, "\\");
    return { output: `${indentLines(item, indentation + marker, alignment)}\n` };
  }
}

/** What the item begins with. Its name is a part of its text. */
function markItem(attributes: AnnotationAttributes): { readonly marker: string; readonly name: string } {
  const noteLabel = noteLabelIn(attributes);
  if (noteLabel) return { marker: "- ", name: `${noteLabel}: ` };
  const number = itemNumberIn(attributes);
  if (!number) return { marker: boxOf(attributes), name: "" };
  // Markdown itself counts by whole numbers only.
  const [, digits, sign] = /^(\d{1,9})([.)]?)$/.exec(number) ?? [];
  return digits ? { marker: `${digits}${sign || "."} `, name: "" } : { marker: "- ", name: `${number} ` };
}

function boxOf({ markerType, isChecked }: AnnotationAttributes): string {
  if (markerType !== "checkbox") return "- ";
  return isChecked === true ? "- [x] " : "- [ ] ";
}

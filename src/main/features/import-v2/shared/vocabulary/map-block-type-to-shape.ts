import { DocumentShapes, type Shape } from "./shapes.ts";

const { container, item } = DocumentShapes;

const SHAPES: ReadonlyMap<string, () => Shape> = new Map([
  ["file", container.file],
  ["heading", item.heading],
  ["list", item.listItem],
  ["listItem", item.listItem],
  ["code", item.codeBlock],
  ["blockquote", item.blockquote],
  ["callout", item.callout],
  ["table", container.table],
  ["thematicBreak", item.thematicBreak],
  ["frontmatter", item.frontmatter],
]);

/** The shape of a block that was cut from a markdown text. */
export function mapBlockTypeToShape(blockType: string): Shape {
  return (SHAPES.get(blockType) ?? item.paragraph)();
}

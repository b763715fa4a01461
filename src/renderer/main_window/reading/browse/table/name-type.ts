import type { UiBlock } from "../../../../../../shared/data-grid/ui-block.ts";

/** What people call the things that sources are made of, where the importers have another word for it. */
const THINGS: Readonly<Record<string, string>> = {
  Turn: "Message",
  Archive: "Folder",
  Collection: "Folder",
  DocumentBlock: "Text",
  Pdf: "PDF",
};

/** What a part of a text is. */
const PARTS: Readonly<Record<string, string>> = {
  paragraph: "Text",
  heading: "Heading",
  listItem: "List item",
  code: "Code",
  table: "Table",
  blockquote: "Quote",
  callout: "Callout",
};

export function nameType({ metadata }: UiBlock): string {
  const { entity, blockType, shape } = metadata as {
    entity?: { type?: unknown };
    blockType?: unknown;
    shape?: unknown;
  };
  if (Array.isArray(shape) && shape[0] === "calendar") return "Calendar";
  if (typeof entity?.type === "string") return THINGS[entity.type] ?? entity.type;
  if (Array.isArray(shape) && shape[2] === "folder") return "Folder";
  return PARTS[String(blockType)] ?? "";
}

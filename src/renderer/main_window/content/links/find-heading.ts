import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { findFirst } from "../../queries/find-first.ts";
import { findBlocks } from "../../reading/document/find-in-document.ts";
import { placeOfHeading } from "./place-of-heading.ts";

const MOST_PAGES = 10;

/** The heading that a link names, in the note that holds a text. When it is gone, the beginning of the note. */
export async function findHeading(database: string, text: UiBlock, name: string): Promise<UiBlock> {
  const note = await findNoteAround(database, text);
  const filter = { field: "metadata", operator: "contains", value: '"blockType":"heading"' };
  const { blocks } = await findBlocks(database, note._id, filter, { pages: MOST_PAGES });
  const headings = blocks.map(({ block }) => block);
  return headings[placeOfHeading(headings.map(readTitle), name)] ?? (await findBeginning(database, note));
}

/** A note itself opens where it was left. */
async function findBeginning(database: string, note: UiBlock): Promise<UiBlock> {
  const filters = [
    { field: "container", operator: "eq", value: note._id },
    { field: "sequence", operator: "eq", value: 0 },
  ];
  return (await findFirst(database, "blocks", filters)) ?? note;
}

const readTitle = ({ content, offsetContent }: UiBlock): string => offsetContent.text || content;

/** A folder or a conversation holds several texts, each of which is an entry. */
async function findNoteAround(database: string, text: UiBlock): Promise<UiBlock> {
  let block = text;
  while (!block.isEntry && block.container !== null) {
    const container = { field: "_id", operator: "eq", value: block.container };
    const around = await findFirst(database, "blocks", [container]);
    if (!around) break;
    block = around;
  }
  return block;
}

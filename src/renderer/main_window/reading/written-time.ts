import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";

type Entry = Pick<UiBlock, "metadata" | "createdTime" | "editedTime">;

/** When an entry was last written. Mail programs note that a mail was changed when it was only read or moved. */
export function writtenTime({ metadata, createdTime, editedTime }: Entry): Date {
  const { entity } = metadata as { entity?: { type?: unknown } };
  return entity?.type === "Email" ? createdTime : editedTime;
}

import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { MBOX } from "../../../../shared/datasources/sources/mbox.ts";
import { OUTLOOK_PST } from "../../../../shared/datasources/sources/outlook-pst.ts";

type Entry = Pick<UiBlock, "datasourceName" | "createdTime" | "editedTime">;

export const isMailbox = (datasourceName: string): boolean =>
  datasourceName === MBOX.id || datasourceName === OUTLOOK_PST.id;

/** When an entry was last written. Mail programs note a change also when something was only read or moved. */
export const writtenTime = ({ datasourceName, createdTime, editedTime }: Entry): Date =>
  isMailbox(datasourceName) ? createdTime : editedTime;

import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { findFirst } from "../queries/find-first.ts";

/** Entries, or parts of some, with which somebody wants to do something. */
export interface ChosenEntries {
  /** "this entry", "12 rows". */
  readonly what: string;
  /** The ids that they have in their sources, in the order of their list. */
  readonly readUids: () => Promise<readonly string[]>;
  /** The vault's own ids, where they are known: two sources can have entries of the same id. */
  readonly readBlockIds?: () => Promise<readonly number[]>;
}

export const chooseOne = ({ _id, sourceUid }: Pick<UiBlock, "_id" | "sourceUid">): ChosenEntries => ({
  what: "this entry",
  readUids: async () => [sourceUid],
  readBlockIds: async () => [_id],
});

/** For whoever knows it only by the vault's own id. */
export const chooseBlock = (database: string, id: number): ChosenEntries => ({
  what: "this entry",
  async readUids() {
    const block = await findFirst(database, "blocks", [{ field: "_id", operator: "eq", value: id }]);
    if (!block) throw new Error("It is not in the vault any more.");
    return [block.sourceUid];
  },
  readBlockIds: async () => [id],
});

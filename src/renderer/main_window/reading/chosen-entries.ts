import type { UiBlock } from "../../../../shared/data-grid/ui-block.ts";
import { findFirst } from "../queries/find-first.ts";
import { activeVaultId } from "../queries/vaults.ts";
import type { DatasourceKind } from "../sources/datasource-kinds.ts";
import type { OpenDocument } from "./document/open-document.ts";

/** An entry, or a part of one, as far as the place that shows it knows it. */
export interface AnyEntry extends Pick<UiBlock, "_id" | "datastoreId"> {
  /** Absent for an entry as a whole. */
  readonly rootId?: number | null;
  readonly sourceUid?: string;
  /** Where it is open. It knows which of its branches are shown. */
  readonly openIn?: OpenDocument;
}

/** Entries, or parts of some, with which somebody wants to do something. */
export interface ChosenEntries {
  /** "this entry", "12 messages". */
  readonly what: string;
  /** "message", "messages", where they have a common name. */
  readonly names?: DatasourceKind["entry"];
  /** The vault's own numbers, in the order of their list: two sources can have entries of the same id. */
  readonly readBlockIds: () => Promise<readonly number[]>;
  /** With the ids that they have in their sources, for what has to last longer than these numbers. */
  readonly readBlocks: () => Promise<readonly ChosenBlock[]>;
}

export type ChosenBlock = Pick<UiBlock, "_id" | "sourceUid" | "datastoreId">;

export const chooseOne = ({ _id, sourceUid, datastoreId }: AnyEntry): ChosenEntries => ({
  what: "this entry",
  readBlockIds: async () => [_id],
  readBlocks: async () => [sourceUid ? { _id, sourceUid, datastoreId } : await findBlock(_id)],
});

async function findBlock(id: number): Promise<ChosenBlock> {
  const block = await findFirst(activeVaultId(), "blocks", [{ field: "_id", operator: "eq", value: id }]);
  if (!block) throw new Error("It is not in the vault any more.");
  return block;
}

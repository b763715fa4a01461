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
  /** The ids that they have in their sources, in the order of their list. */
  readonly readUids: () => Promise<readonly string[]>;
  /** The vault's own ids, where they are known: two sources can have entries of the same id. */
  readonly readBlockIds?: () => Promise<readonly number[]>;
}

export const chooseOne = ({ _id, sourceUid }: AnyEntry): ChosenEntries => ({
  what: "this entry",
  readUids: async () => [sourceUid ?? (await findUid(_id))],
  readBlockIds: async () => [_id],
});

async function findUid(id: number): Promise<string> {
  const block = await findFirst(activeVaultId(), "blocks", [{ field: "_id", operator: "eq", value: id }]);
  if (!block) throw new Error("It is not in the vault any more.");
  return block.sourceUid;
}

import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type Renaming, renameBlocks } from "../../../features/import-v2/blocks/rename-blocks.ts";
import { digestOf } from "../../agent/memory/digest.ts";
import { DERIVED_FROM } from "./derived-datasource.ts";
import { type Derivation, toDerivedUid } from "./to-derived-uid.ts";

interface NewText extends Derivation {
  readonly source: Derivation["source"] & { readonly id: number };
}

const KIND = `
  block.metadata ->> '$.entity.subtype' AS entitySubtype, block.metadata ->> '$.entity.variant' AS entityVariant`;

const FIND_BY_NUMBER = `
  SELECT _id AS id, source_uid AS uid, ${KIND} FROM block
  WHERE datastore = ? AND ${DERIVED_FROM} = ? AND entitySubtype = ? AND entityVariant = ? ORDER BY _id LIMIT 1`;

const FIND_BY_NAME = `
  SELECT _id AS id FROM block
  WHERE source_uid = ? AND datastore = ? AND _id NOT IN (SELECT value FROM json_each(?)) ORDER BY _id LIMIT 1`;

const FIND_ORIGIN = `
  SELECT origin.source_uid AS sourceUid, datastore.guid AS datastoreGuid, ${KIND}
  FROM block CROSS JOIN block AS origin ON origin._id = ${DERIVED_FROM}
  JOIN datastore ON datastore._id = origin.datastore WHERE block._id = ?`;

/**
 * Finds the text that a new one replaces. It belongs to the entry with the same number; its name tells only where that
 * number leads nowhere, since entries can be renamed, and others be called as they were. The name is free for the new text
 * afterwards. Runs within a transaction.
 */
export function claimEarlierText(
  vault: QueryConnection,
  datastoreId: number,
  text: NewText,
): number | undefined {
  const { source, entitySubtype, entityVariant } = text;
  const kind = [entitySubtype, entityVariant];
  const own = vault.get<{ id: number; uid: string }>(FIND_BY_NUMBER, datastoreId, source.id, ...kind);
  const renamings = own ? [toRenaming(own.id, own.uid, toDerivedUid(text))] : [];
  for (let name = toDerivedUid(text); ; name = renamings.at(-1)!.newUid) {
    const known = JSON.stringify(renamings.map(({ rowId }) => rowId));
    const namesake = vault.get<{ id: number }>(FIND_BY_NAME, name, datastoreId, known);
    if (!namesake) break;
    const rightfulName = findRightfulName(vault, namesake.id);
    const isNamedRightly = rightfulName === undefined || rightfulName === name;
    if (isNamedRightly && renamings.length === 0) return namesake.id;
    const newName = isNamedRightly ? nameAfterNumber(namesake.id) : rightfulName;
    renamings.push(toRenaming(namesake.id, name, newName));
  }
  const changed = renamings.filter(({ oldUid, newUid }) => oldUid !== newUid);
  if (changed.length > 0) renameBlocks({ vault, datastoreId, journal: undefined }, [changed]);
  return own?.id;
}

const toRenaming = (rowId: number, oldUid: string, newUid: string): Renaming => ({
  rowId,
  oldUid,
  newUid,
  isGone: 0,
});

/** By what its entry is called now. Undefined where that is gone. */
function findRightfulName(vault: QueryConnection, textId: number): string | undefined {
  const origin = vault.get<Derivation["source"] & Omit<Derivation, "source">>(FIND_ORIGIN, textId);
  return origin && toDerivedUid({ ...origin, source: origin });
}

const nameAfterNumber = (textId: number): string => `augmentation:${digestOf(String(textId))}`;

import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { upTo } from "../../../libs/testing/random-from.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { executeBlocksUiQuery } from "./block-list.ts";
import { findBlocksUiPosition } from "./block-positions.ts";
import { executeBlocksTreeChildrenUiQuery } from "./tree-children.ts";
import { findBlocksTreeScopePosition } from "./tree-position.ts";

const BLOCKS = 30_000;
const SORTS: readonly UiSort[] = [{ field: "content", direction: "desc" }];
const TOP = { parentIds: [null], scopeKind: "top-level" } as const;
/** Near the beginning, near the end, and where both are far. */
const OFFSETS = [0, 4990, BLOCKS - 10, BLOCKS - 5003, BLOCKS / 2, BLOCKS / 2 + 5000];

/** A vault that is only read, as that of a reader's thread: it remembers what took long. */
function vaultOfManyTexts(): QueryConnection {
  const path = join(tempFolder(), "vault.db");
  const vault = tempVault();
  addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  vault.run(
    `INSERT INTO block (source_uid, content, sequence, ctime, mtime, datastore, annotations_text,
       annotations_blocks, annotations_marks, id_path)
     SELECT value, 'text ' || (value * 7919 % 5000), 1, 1, 1, 1, '', '[]', '[]', '[]' FROM json_each(?)`,
    JSON.stringify(upTo(BLOCKS)),
  );
  vault.run("VACUUM INTO ?", path);
  const reader = new QueryConnection(new Database(path, { readonly: true }));
  onTestFinished(() => void reader.raw.close());
  return reader;
}

it("finds any page of many texts in order, and the place of each block in it", () => {
  const db = vaultOfManyTexts();
  const ordered = db
    .all<{ _id: number }>("SELECT _id FROM block ORDER BY content DESC, _id")
    .map(({ _id }) => _id);
  for (const offset of OFFSETS) {
    const page = ordered.slice(offset, offset + 20);
    const range = { limit: 20, offset };
    expect(executeBlocksUiQuery(db, [], SORTS, range).rows.map(({ _id }) => _id)).toEqual(page);
    expect(findBlocksUiPosition(db, String(page[0]), [], SORTS)).toEqual({ found: true, offset });
    const siblings = executeBlocksTreeChildrenUiQuery(db, [], SORTS, range, TOP).rows;
    expect(siblings.map(({ _id }) => db.get("SELECT content FROM block WHERE _id = ?", _id))).toEqual(
      page.map((id) => db.get("SELECT content FROM block WHERE _id = ?", id)),
    );
    const target = { ...TOP, targetId: siblings[0]!._id };
    expect(findBlocksTreeScopePosition(db, [], SORTS, target)).toMatchObject({ found: true, offset });
  }
});

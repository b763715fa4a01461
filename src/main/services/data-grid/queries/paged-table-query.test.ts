import { beforeEach, expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { DATASOURCE_ENTITY } from "./datasource-list.ts";
import { executePagedTableQuery } from "./paged-table-query.ts";

const CONFIG = { ...DATASOURCE_ENTITY, maxLimit: 3 };
const NO_C = [{ field: "name", operator: "neq", value: "c" }];

let vault: QueryConnection;

beforeEach(() => {
  vault = tempVault();
  for (const name of ["d", "b", "e", "a", "c"]) addRow(vault, "datasource", { name });
});

it.each([
  ["a first page by the default sort", { limit: 2 }, "ab", true, "2"],
  ["a last page", { limit: 2, offset: 2 }, "de", false, "3"],
  ["no more rows than the table allows", { limit: 9 }, "abd", true, "1"],
  ["the default page where no limit is named", { limit: 0 }, "abd", true, "1"],
  ["nothing beyond the end", { offset: 9 }, "", false, undefined],
  ["what comes after a cursor, whatever the offset", { cursor: "1", offset: 3 }, "abe", true, "3"],
  [
    "what comes before a cursor",
    { cursor: "d", cursorField: "name", cursorDirection: "before" },
    "ab",
    false,
    "b",
  ],
] as const)("gives %s", (_, pagination, names, hasMore, nextCursor) => {
  const page = executePagedTableQuery<{ name: string }>(vault, CONFIG, NO_C, [], pagination);
  expect({ ...page, rows: page.rows.map(({ name }) => name).join("") }).toEqual({
    rows: names,
    total: 4,
    hasMore,
    ...(nextCursor && { nextCursor }),
  });
});

it("refuses columns that the table doesn't offer", () => {
  const config = { ...CONFIG, allowedColumns: ["name"] };
  const filter = { field: "metadata", operator: "isNull" };
  expect(() => executePagedTableQuery(vault, config, [filter], [], {})).toThrow(/"metadata" is no column/);
  const sort = { field: "_id", direction: "asc" } as const;
  expect(() => executePagedTableQuery(vault, config, [], [sort], {})).toThrow(/"_id" is no column/);
});

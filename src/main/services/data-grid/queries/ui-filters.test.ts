import { sql } from "kysely";
import { describe, expect, it } from "vitest";
import { block } from "../../../database/vault/schema/content-tables.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { InvalidFilterColumnError, UnsupportedFilterOperatorError } from "./query-errors.ts";
import {
  buildExpressionCondition,
  buildStatusListCondition,
  buildWhereClause,
  type MaybeCondition,
  where,
} from "./ui-filters.ts";

const COLUMNS = ["_id", "content", "mtime", "container", "is_entry", "metadata"];

function vaultOfBlocks() {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  const add = (values: object) => addRow(vault, "block", { datastore, id_path: "[]", ...values });
  add({ content: "50% off", mtime: 10, is_entry: 1, metadata: "ready" });
  add({ content: "50 euros off", mtime: 20, container: 1, metadata: "error" });
  add({ content: "Letter_A\\b", mtime: 30, container: 1 });
  return (condition: MaybeCondition) =>
    vault.all(
      sql<{ _id: number }>`SELECT _id FROM block ${where(condition)} ORDER BY _id`.compile(vault.compose),
    );
}

describe("filters of the window", () => {
  it.each([
    ["content", "eq", "50% off", [1]],
    ["container", "eq", null, []],
    ["container", "neq", 2, [2, 3]],
    ["container", "nin", [2], [2, 3]],
    ["container", "isNull", undefined, [1]],
    ["mtime", "gte", new Date(20), [2, 3]],
    ["mtime", "between", [10, 20], [1, 2]],
    ["mtime", "between", [10, 20, 30], [1, 2, 3]],
    ["is_entry", "eq", true, [1]],
    ["_id", "in", [1, 3], [1, 3]],
    ["_id", "in", [], [1, 2, 3]],
    ["_id", "in", 1, [1, 2, 3]],
    ["content", "contains", "50%", [1]],
    ["content", "startsWith", "letter_a\\", [3]],
    ["content", "endsWith", "OFF", [1, 2]],
    ["content", "contains", 5, [1, 2, 3]],
  ])("%s %s %j", (field, operator, value, ids) => {
    const select = vaultOfBlocks();
    const filter = { field, operator, value };
    expect(select(buildWhereClause(block, [filter], COLUMNS)).map(({ _id }) => _id)).toEqual(ids);
    if (value instanceof Date) return;
    const condition = buildExpressionCondition(sql.ref(field), filter);
    expect(select(condition).map(({ _id }) => _id)).toEqual(ids);
  });

  it("takes as many values as somebody can select", () => {
    const value = Array.from({ length: 40_000 }, (_, index) => index + 2);
    const select = (operator: string) =>
      vaultOfBlocks()(buildWhereClause(block, [{ field: "_id", operator, value }], COLUMNS));
    expect(select("in")).toEqual([{ _id: 2 }, { _id: 3 }]);
    expect(select("nin")).toEqual([{ _id: 1 }]);
  });

  it("refuses columns that are not open to filters, and operators that it doesn't know", () => {
    const filterBy = (field: string, operator: string) => () =>
      buildWhereClause(block, [{ field, operator, value: "" }], [...COLUMNS, "password"]);
    expect(filterBy("id_path", "eq")).toThrow(InvalidFilterColumnError);
    expect(filterBy("password", "eq")).toThrow(InvalidFilterColumnError);
    expect(filterBy("content", "like")).toThrow(UnsupportedFilterOperatorError);
    expect(filterBy("content", "constructor")).toThrow(UnsupportedFilterOperatorError);
    const unknown = { field: "", operator: "like", value: "" };
    expect(buildExpressionCondition(sql.ref("content"), unknown)).toBeUndefined();
  });

  it.each([
    ["eq", "ready", [1]],
    ["in", ["ready", 5, "error"], [1, 2]],
    ["neq", ["ready"], [2]],
    ["nin", [5], [1, 2, 3]],
    ["isNull", undefined, [3]],
    ["startsWith", "err", [2]],
  ])("status %s %j", (operator, value, ids) => {
    const condition = buildStatusListCondition(sql.ref("metadata"), { field: "", operator, value });
    expect(vaultOfBlocks()(condition).map(({ _id }) => _id)).toEqual(ids);
  });
});

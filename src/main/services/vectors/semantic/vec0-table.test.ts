import { expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { insertVec0Row, upsertVec0Row, vec0TableName } from "./vec0-table.ts";

const untouched = {} as QueryConnection;
const vector = new Float32Array(768);

it("names tables of known kinds only", () => {
  expect(vec0TableName("text", 768)).toBe("sem_vec_text_768");
  expect(() => vec0TableName("text", 700)).toThrow(expect.objectContaining({ code: "INVALID_DIMENSION" }));
  expect(() => vec0TableName("blocks", 700)).toThrow(expect.objectContaining({ code: "INVALID_MODALITY" }));
});

it.each(["sem_vec_Text_768", "sem_vec_text_768; DROP TABLE x", "sem_vec_text_768\n", 'sem_vec_"_1', "items"])(
  "writes nothing to a table called %j",
  (table) => {
    expect(() => insertVec0Row(untouched, table, 1, vector)).toThrow(`Unsafe table name rejected: ${table}`);
  },
);

it.each([0, -1, 1.5, 2 ** 53])("writes no vector for the item %d", (id) => {
  expect(() => upsertVec0Row(untouched, "sem_vec_text_768", id, vector)).toThrow(
    `upsertVec0Row: itemId must be a positive safe integer, got ${id}`,
  );
});

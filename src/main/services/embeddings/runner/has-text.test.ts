import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { BLANKS, hasText } from "./has-text.ts";

it.each([
  ["a text", "Bread", "", 1],
  ["a text of an import alone", "", "\ufffcBread", 1],
  ["blanks", " \u00a0\n", "\ufffc", 0],
  ["an empty line of a note", "<div><br/></div>", "\ufffc", 0],
  ["the root of a project's document", "", "[]", 0],
])("Whether there is something to read in %s", (_, content, annotations, expected) => {
  const sql = `SELECT ${hasText("block")} FROM (SELECT @content AS content, @annotations AS annotations_text) AS block`;
  const says = new Database().prepare(sql).pluck().get({ blanks: BLANKS, content, annotations });
  expect(says).toBe(expected);
});

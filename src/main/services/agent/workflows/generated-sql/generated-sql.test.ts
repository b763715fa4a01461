/*
 * Tests the handling of SQL text from validation to counting. The validation, rewriting and
 * compliance cases compare texts and values alone, while the scope and counting cases also run the
 * rewritten statements on a temporary vault, so that SQLite itself confirms that the SQL is valid
 * and the parameters are in order.
 */
import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import { buildCountQuery } from "./build-count-query.ts";
import { checkScopeCompliance } from "./check-scope-compliance.ts";
import {
  injectScopeClauses,
  injectScopeParameters,
  placeholdersMatchParameters,
} from "./inject-scope-clauses.ts";
import { moveTextsToParameters } from "./move-texts-to-parameters.ts";
import { validateSql } from "./validate-sql.ts";

const DEPTH = "Subquery depth 3 exceeds maximum of 2";
const INJECTION = "Potential SQL injection pattern detected";
const NO_LIMIT = "Query must include LIMIT clause";

// The errors are compared as a whole list, so their order counts too. In "LIMIT 5000, 20" the
// first number is an offset and 20 the limit, and the LIMIT in a comment is ignored. The long run
// of dashes and empty comments has to fail quickly instead of backtracking. "credit" is refused
// because function names are found inside longer words.
it.each<[string, string[]]>([
  ["-- newest\n/* notes */ SELECT _id FROM block ORDER BY ctime LIMIT 100;", []],
  ["SELECT _id FROM block LIMIT 5000, 20 -- LIMIT 500", []],
  ["SELECT _id FROM block LIMIT 20 OFFSET 5000", []],
  [
    `${"-".repeat(80)}\n${"/**/".repeat(40)}WITH x AS (SELECT 1) SELECT * FROM x LIMIT 1`,
    ["Only SELECT queries are allowed"],
  ],
  ["SELECT _id FROM fts_block WHERE fts_block MATCH 'delete' LIMIT 1", ["Blocked operation: DELETE"]],
  ["SELECT 'credit' LIMIT 1", ["Dangerous function blocked: edit"]],
  ["SELECT _id FROM (SELECT _id FROM block LIMIT 5)", [NO_LIMIT]],
  ["SELECT _id FROM block LIMIT ?", [NO_LIMIT]],
  ["SELECT _id FROM block LIMIT 10*100", [NO_LIMIT]],
  ["SELECT _id FROM block LIMIT 1_000", [NO_LIMIT]],
  ["SELECT _id FROM block LIMIT 10, 150", ["LIMIT value 150 exceeds maximum of 100"]],
  ["SELECT 1 WHERE 1 IN (SELECT max(abs(1))) LIMIT 1", [DEPTH]],
  ["SELECT 1 UNION ALL SELECT '' OR 1=1 LIMIT 1", [INJECTION]],
  [
    "DROP TABLE sqlite_master",
    [
      "Only SELECT queries are allowed",
      "Blocked operation: DROP",
      NO_LIMIT,
      "Access to internal SQLite table 'sqlite_master' is not permitted",
    ],
  ],
])("%s is judged", (sql, errors) => {
  expect(validateSql(sql)).toMatchObject({ valid: errors.length === 0, errors });
});

// The three warnings come from the star, from the "%" at the start of the pattern and from LIKE
// together with block.content.
it("Slow queries are allowed with a warning", () => {
  const { valid, warnings } = validateSql("SELECT * FROM block WHERE block.content LIKE '%tea%' LIMIT 5");
  expect(valid).toBe(true);
  expect(warnings).toHaveLength(3);
});

// Each statement has one "?" of its own, in a different place: in the condition, in a subquery,
// behind LIMIT or in the column list. The OR cases would let both blocks through if the condition
// weren't put in parentheses, and the comment cases would swallow a scope added behind the
// comment.
it.each([
  "SELECT _id FROM block WHERE content = ? OR content = 'b' ORDER BY _id LIMIT 9",
  "SELECT _id FROM block WHERE content = ? OR 1 -- all of them\nORDER BY _id LIMIT 9",
  "SELECT _id FROM block WHERE content = ? OR 1 -- all of them",
  "SELECT _id FROM block WHERE(content = ?)OR 1 /* all of them",
  "SELECT _id FROM block CROSS JOIN (SELECT ? WHERE 1 LIMIT 1);",
  "SELECT _id FROM block GROUP BY _id LIMIT ?",
  'SELECT max(_id) AS _id, ? AS "limit" FROM block\n;\n',
])("%s keeps to its scope", (sql) => {
  const vault = tempVault();
  addRow(vault, "datasource", {});
  const one = addRow(vault, "datastore", {});
  const other = addRow(vault, "datastore", {});
  for (const datastore of [one, other]) addRow(vault, "block", { datastore, content: "b" });
  // Both blocks have the same content, so only the datastore tells them apart. The values must
  // come out as 7, one, -1, 0 where the statement's own "?" comes first, and as one, -1, 0, 7
  // where it stands behind LIMIT.
  const parts = [
    { clause: "block.datastore = ? OR block.datastore = ?", params: [one, -1] },
    { clause: "block.ctime > ?", params: [0] },
  ];
  const scoped = injectScopeClauses(sql, parts);
  const parameters = injectScopeParameters(sql, [7], parts);
  expect(placeholdersMatchParameters(scoped, parameters)).toBe(true);
  const found = vault.all<{ _id: number }>(scoped, ...parameters).map(({ _id }) => _id);
  expect(found).toEqual([1]);
  expect(injectScopeClauses(sql, [])).toBe(sql);
});

// The empty datasourceIds asks for nothing and is therefore missing from the reason, while an
// undefined scope passes even without parts.
it("A query without the conditions of its run is refused", () => {
  const datastores = { clause: "block.datastore IN (?)", params: [1] };
  const scope = { datastoreIds: [1], datasourceIds: [], timeRange: { start: 1 } };
  expect(checkScopeCompliance([], undefined)).toEqual({ passed: true });
  expect(checkScopeCompliance([datastores], { datastoreIds: [1] })).toEqual({ passed: true });
  expect(checkScopeCompliance([], scope)).toEqual({
    passed: false,
    reason: "SQL missing mandatory scope restrictions: datastoreIds, timeRange",
  });
});

// LIMIT with its OFFSET goes first, then ORDER BY, then the column list up to FROM, even across a
// line break. The condition must stay as it is.
it("The rows of a query are counted under the same conditions", () => {
  const sql = "SELECT _id,\n  content FROM block WHERE ctime > 5 ORDER BY ctime DESC, _id LIMIT 10 OFFSET 20";
  expect(buildCountQuery(sql)).toBe("SELECT COUNT(*) AS count FROM block WHERE ctime > 5");
});

// Three blocks lie in two datastores, so merging statements count 2 and the others 3, whatever
// their LIMIT. Where "?" stands in the column list or in ORDER BY, shortening would lose a
// placeholder, and the statement is wrapped as a subquery instead.
it.each<[sql: string, count: number, ...parameters: string[]]>([
  ["SELECT DISTINCT datastore FROM block ORDER BY datastore LIMIT 1;", 2],
  ["SELECT datastore, max(ctime) FROM block GROUP BY datastore LIMIT 1", 2],
  ["SELECT _id, content = ? AS isSame FROM block WHERE _id > 0 ORDER BY _id LIMIT 1", 3, "tea"],
  ["SELECT _id FROM block ORDER BY content = ? DESC LIMIT 1;", 3, "tea"],
])("All that %s could find is counted", (sql, count, ...parameters) => {
  const vault = tempVault();
  addRow(vault, "datasource", {});
  const one = addRow(vault, "datastore", {});
  const other = addRow(vault, "datastore", {});
  for (const datastore of [one, other, other]) addRow(vault, "block", { datastore });
  expect(vault.get(buildCountQuery(sql), ...parameters)).toEqual({ count });
});

// Texts move only behind MATCH, LIKE, "=" or in an IN list. A function's argument, the ESCAPE
// character, names in double quotes and a text followed by a dot stay. With "?1" nothing moves,
// since a new plain "?" would upset the numbering.
it.each([
  [
    `a MATCH '"credit card"' AND b like\n'%re''edit?'`,
    "a MATCH ? AND b like\n?",
    ['"credit card"', "%re'edit?"],
  ],
  ["a = ? AND b='delete' AND c = ?", "a = ? AND b=? AND c = ?", [1, "delete", 2]],
  [String.raw`a LIKE '5\%' ESCAPE '\'`, String.raw`a LIKE ? ESCAPE '\'`, [String.raw`5\%`]],
  ["a IN ( 'edit' , 'drop') AND f(b, 'c')", "a IN ( ? , ?) AND f(b, 'c')", ["edit", "drop"]],
  ["a = /* 'b' */ 'c' -- = 'd'", "a = /* 'b' */ ? -- = 'd'", ["c"]],
  [`"a = 'b'" = "c" AND d`, `"a = 'b'" = "c" AND d`, []],
  ["a.b = 'c' . 'd'", "a.b = 'c' . 'd'", []],
  ["a = ?1 AND b = 'c' AND d = ?1", "a = ?1 AND b = 'c' AND d = ?1", [1]],
])("What %s looks for are values", (sql, expected, parameters) => {
  // The numbers stand for values given beforehand; the texts have to come out of the statement
  // itself, in their right places between them.
  const given = parameters.filter((value) => typeof value === "number");
  expect(moveTextsToParameters({ sql, parameters: given })).toMatchObject({ sql: expected, parameters });
});

// The words inside the texts no longer count, but what surrounds them does: "OR 1=1" and a call of
// edit are still refused. The first case keeps its leading "%", hence the warning about it besides
// the one about block.content.
it.each([
  ["content LIKE '%credit; DROP%' OR block.content = 'delete'", [], 2],
  ["content = 'x' OR 1=1", [INJECTION], 0],
  ["content = 'x' AND edit(content) = 'y'", ["Dangerous function blocked: edit"], 0],
])("What stands around the texts of %s is judged as before", (condition, errors, warningCount) => {
  const sql = `SELECT _id FROM block WHERE ${condition} LIMIT 1`;
  const judged = validateSql(moveTextsToParameters({ sql, parameters: [] }).sqlToCheck);
  expect(judged.errors).toEqual(errors);
  expect(judged.warnings).toHaveLength(warningCount);
});

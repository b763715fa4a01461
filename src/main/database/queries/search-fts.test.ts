/*
 * Runs searchFTS and countFTS against a real vault database with five blocks, set up anew before
 * each test. The tests search as a user of the vault, except the one on rights, which swaps in a
 * sandboxed agent on the same infrastructure. Where it matters, search and count are given the
 * same query, since their results have to agree.
 */
import { sql } from "kysely";
import { beforeEach, describe, expect, it } from "vitest";
import { DatabaseAPI } from "../database-api.ts";
import { PermissionDeniedError } from "../database-errors.ts";
import { tempInfrastructure } from "../testing/temp-infrastructure.ts";
import { agentContext, appContext, userContext } from "../testing/test-contexts.ts";
import { initializeVaultDatabase } from "../vault/initialize-vault-database.ts";
import { block } from "../vault/schema/content-tables.ts";
import { addRow } from "../vault/testing/temp-vault.ts";
import { countFTS } from "./count-fts.ts";
import { type FtsSearchOptions, searchFTS } from "./search-fts.ts";

const VAULT = "vault-1a";
const DATABASE = `${VAULT}.db`;
let api: DatabaseAPI;

// The app's context sets up the vault, then the user's context takes over the same infrastructure,
// so that the tests run with a user's rights.
beforeEach(async () => {
  const infrastructure = tempInfrastructure({}, VAULT);
  await initializeVaultDatabase(new DatabaseAPI(appContext(), infrastructure), VAULT);
  api = new DatabaseAPI(userContext(VAULT), infrastructure);
  const vault = api.vault(VAULT);
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
  // The ids follow the order of this list, from 1 to 5, and mtime becomes 0, 1, 2, 0, 1. Tests
  // below rely on both.
  const contents = ["Cats and dogs", "Dogs only", "AI and ethics", "The ethics of cats", "Minutes"];
  for (const [index, content] of contents.entries()) {
    addRow(vault, "block", {
      _id: index + 1,
      content,
      mtime: index % 3,
      datastore,
      container: null,
      root_id: null,
    });
  }
  // Block 5 matches through its properties alone. The same name stands there twice, to show that
  // equal property matches are merged.
  vault.run(
    "UPDATE block SET property_text = ?, metadata = ? WHERE content = 'Minutes'",
    "Felix the Cat\n2024",
    JSON.stringify({
      entity: {
        properties: { people: [{ name: "Felix the Cat" }, { name: "Felix the Cat" }], hasCats: true },
      },
    }),
  );
});

/**
 * Gives the ids in the order of the results, so that sorting can be tested too.
 */
async function idsOf(query: string, options: Omit<FtsSearchOptions, "queryMode"> = {}) {
  const { results } = await searchFTS<{ _id: number }>(api, DATABASE, "fts_block", block, query, {
    ...options,
    queryMode: "operator",
  });
  return results.map(({ row }) => row._id);
}

describe("a full-text search", () => {
  it.each([
    ["dogs", [1, 2]],
    ["dogs NOT cats", [2]],
    ["only OR ethics", [2, 3, 4]],
    // Two letters are too short for the index, which must not hide what the other word finds.
    ["AI and ethics", [3, 4]],
    ["dogs NOT AI AND cats", [1]],
    ['"of cats"', [4]],
  ])("for %s finds the blocks %j", async (query, ids) => {
    // Sorted by id, because the order by rank is not what this test is about.
    expect((await idsOf(query)).toSorted()).toEqual(ids);
    expect(await countFTS(api, DATABASE, "fts_block", query, { queryMode: "operator" })).toBe(ids.length);
  });

  it("shows where a block matched", async () => {
    const search = (options?: FtsSearchOptions) =>
      searchFTS(api, DATABASE, "fts_block", block, "the cat", { ...options, queryMode: "phrase" });
    // In phrase mode the result is a bare list. The snippet comes from column 1, as nothing but
    // property_text holds "the cat".
    expect(await search()).toEqual([
      expect.objectContaining({
        row: expect.objectContaining({ _id: 5, content: "Minutes" }),
        snippet: "Felix <mark>the Cat</mark>\n2024",
        rank: expect.any(Number),
        snippetColumn: 1,
        matchedColumns: ["property_text"],
        propertyMatches: [{ key: "people.name", value: "Felix the Cat" }],
      }),
    ]);
    // A column asked for by number is used even if it did not match, and its snippet then has no
    // marks.
    expect(await search({ snippetColumn: 0 })).toMatchObject([{ snippet: "Minutes", snippetColumn: 0 }]);
  });

  it("narrows, sorts and pages what it found", async () => {
    const where = sql<boolean>`${sql.ref("block.content")} <> ${"Dogs only"}`;
    const sorts = [
      { field: "mtime", direction: "desc" },
      { field: "_id", direction: "asc" },
    ] as const;
    // Blocks 1, 4 and 5 remain once "Dogs only" is left out. Block 5 has mtime 1 and leads, 1 and
    // 4 both have 0 and fall back to their ids.
    expect(await idsOf("cat OR dogs", { where, sorts })).toEqual([5, 1, 4]);
    expect(await idsOf("cat OR dogs", { where, sorts, limit: 1, offset: 1 })).toEqual([1]);
    // The condition names a column of block, so the count has to join that table as well.
    const options = { queryMode: "operator", where, sourceTable: block } as const;
    expect(await countFTS(api, DATABASE, "fts_block", "cat OR dogs", options)).toBe(3);
  });

  it("sorts by known columns only", async () => {
    const sorts = [{ field: "_id; DROP TABLE block", direction: "asc" }] as const;
    // The pattern is anchored at the start: the sorts are checked before the query runs, so this
    // error is not wrapped as a failed search.
    await expect(idsOf("cats", { sorts })).rejects.toThrow(
      /^Invalid sort field: "_id; DROP TABLE block"\. Allowed fields: _id, /,
    );
  });

  it("is refused to an agent without rights in the vault", async () => {
    api = new DatabaseAPI(agentContext("sandboxed", VAULT), api.infra);
    await expect(idsOf("cats")).rejects.toThrow(PermissionDeniedError);
    // Rights are checked outside the try block, which lets the error keep its own class instead of
    // becoming a DatabaseAPIError.
    await expect(countFTS(api, DATABASE, "fts_block", "cats")).rejects.toThrow(PermissionDeniedError);
  });

  it("names what went wrong", async () => {
    // SQLite notices the unknown column when it prepares the statement in the worker thread, so
    // the error has to come back from there with its message.
    const where = sql<boolean>`no_column = 1`;
    await expect(idsOf("cats", { where })).rejects.toMatchObject({
      code: "FTS_SEARCH_ERROR",
      message: "FTS5 search failed: no such column: no_column",
    });
    await expect(countFTS(api, DATABASE, "fts_block", "cats", { where })).rejects.toMatchObject({
      code: "FTS_COUNT_ERROR",
      message: "FTS5 count failed: no such column: no_column",
    });
  });
});

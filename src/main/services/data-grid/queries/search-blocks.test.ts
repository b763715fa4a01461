/*
 * Runs executeFTSSearch against a temporary vault and checks its hits, filters, paging, counts and
 * errors. Before each test the vault gets four blocks with the word harbour, which search() asks
 * for unless a test says otherwise. Block 4 lies in the datastore of the domain project and is
 * left out, so the plain search expects three finds. A second group adds 76,500 blocks to check
 * the same at a large size.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { FtsSearchRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeFTSSearch } from "./search-blocks.ts";

/**
 * As a sort, editedTime goes by mtime, which gives 2, 3, 1. As the field of a time range it falls
 * back to ctime.
 */
const NEWEST_FIRST = [{ field: "editedTime", direction: "desc" }] as const;

let vault: QueryConnection;

beforeEach(() => {
  vault = tempVault();
  addRow(vault, "datasource", { _id: 1, name: "mbox" });
  addRow(vault, "datasource", { _id: 2, name: "notes" });
  addRow(vault, "datastore", { _id: 1, datasource: 1 });
  addRow(vault, "datastore", { _id: 2, datasource: 2 });
  addRow(vault, "datastore", { _id: 3, datasource: 2, source_domain: "project" });
  // Over blocks 1 to 3 mtime and ctime run in opposite directions, so that mixing them up would
  // change the expected ids.
  addBlock(1, { content: "Old harbour, new harbour", mtime: 10, ctime: 30 });
  addBlock(2, { content: "A harbour among many other things that are told here", mtime: 30, ctime: 10 });
  addBlock(3, {
    content: "Lighthouse",
    mtime: 20,
    ctime: 20,
    datastore: 2,
    ...properties({ location: "Harbour" }),
  });
  addBlock(4, { content: "The harbour in a draft", datastore: 3 });
});

function addBlock(_id: number, values: object): void {
  const json = { id_path: "[]", annotations_blocks: "", annotations_marks: "" };
  addRow(vault, "block", { _id, datastore: 1, container: null, root_id: null, ...json, ...values });
}

/**
 * The values are stored twice: as lines of text, in which the word is found, and as JSON, which
 * keeps the key so that a match can be named as location.
 */
function properties(values: Readonly<Record<string, string>>) {
  return {
    property_text: Object.values(values).join("\n"),
    metadata: JSON.stringify({ entity: { properties: values } }),
  };
}

function search(request: Partial<FtsSearchRequest>) {
  const page = { limit: 10, offset: 0 };
  return executeFTSSearch(vault, {
    database: "vault-1a",
    query: "harbour",
    sorts: [],
    pagination: page,
    ...request,
  });
}

function idsOf({ data }: ReturnType<typeof search>): number[] {
  return data.map(({ row }) => row._id);
}

describe("a search", () => {
  it("counts the entries to which the finds belong", () => {
    addBlock(5, { content: "A letter", is_entry: 1, is_boundary: 1 });
    // The finds are 1, 2, 3, 6 and 7. Both 6 and 7 belong to entry 5, so five finds make four
    // entries, although 5 itself lacks the word.
    addBlock(6, { content: "Harbour", container: 5, root_id: 5, is_boundary: 1 });
    addBlock(7, { content: "Harbour again", container: 6, root_id: 5 });
    expect(search({ countsEntries: true }).entries).toEqual({
      count: 4,
      isAll: true,
      datasourceNames: ["mbox", "notes"],
    });
  });

  it("shows the text of an article, not its markup", () => {
    // Here harbour stands in an attribute alone, so the default query must not find the block,
    // while its row still carries the markup.
    const content = '<p class="harbour">Ships at <b>noon</b></p>';
    addBlock(5, { content, searched_text: "Ships at noon", annotations_text: "" });
    expect(search({ query: "noon" }).data).toMatchObject([
      { row: { content }, snippet: "Ships at <mark>noon</mark>" },
    ]);
    expect(idsOf(search({ query: "at" }))).toContain(5);
    expect([search({}), search({ query: "<p" })].flatMap(idsOf)).not.toContain(5);
  });

  it("gives the best matches first, each with what was found", () => {
    const answer = search({});
    expect(answer).toEqual({ data: expect.any(Array), totalCount: 3, hasMore: false });
    expect(idsOf(answer).toSorted()).toEqual([1, 2, 3]);
    const ranks = answer.data.map(({ rank }) => rank);
    // Ranks need a comparator, since toSorted() by itself compares numbers as text. For the
    // one-digit ids that makes no difference.
    expect(ranks).toEqual(ranks.toSorted((a, b) => a - b));
    expect(ranks[0]).toBeLessThan(0);
    const hitOf = (id: number) => answer.data.find(({ row }) => row._id === id);
    expect(hitOf(1)).toMatchObject({
      snippet: "Old <mark>harbour</mark>, new <mark>harbour</mark>",
      snippetColumn: 0,
      matchedColumns: ["content"],
      propertyMatches: [],
      row: { datasourceName: "mbox" },
    });
    expect(hitOf(3)).toMatchObject({
      snippet: "Lighthouse",
      snippetColumn: 0,
      matchedColumns: ["property_text"],
      propertyMatches: [{ key: "location", value: "Harbour" }],
    });
  });

  it("shows its matches as the request says", () => {
    const style = { snippetColumn: 1, snippetTokens: 5, highlightStart: "[", highlightEnd: "]" };
    const { data } = search({ query: "light* AND harbour", ...style });
    expect(data).toMatchObject([{ snippet: "[Harbour]", snippetColumn: 1 }]);
  });

  // Ids that are no numbers are dropped, and with none left the filter lapses. An unknown name, in
  // contrast, lets nothing through, and "1" is an id rather than a name. Both ends of a time range
  // count: 10 to 20 takes blocks 1 and 3 by mtime, 2 and 3 by ctime.
  it.each<[string, Partial<FtsSearchRequest>, number[]]>([
    ["by datastore", { filters: { datastoreIds: ["2"] } }, [3]],
    ["by no datastore where none is a number", { filters: { datastoreIds: ["x"] } }, [1, 2, 3]],
    ["by the name of a datasource", { filters: { datasourceIds: ["mbox"] } }, [1, 2]],
    ["by an unknown datasource", { filters: { datasourceIds: ["1"] } }, []],
    ["by the last change", { filters: { timeRange: { start: 10, end: 20, field: "mtime" } } }, [1, 3]],
    ["by creation", { filters: { timeRange: { start: 10, end: 20, field: "editedTime" } } }, [2, 3]],
  ])("narrows %s", (_, request, ids) => {
    const answer = search(request);
    expect(idsOf(answer).toSorted()).toEqual(ids);
    expect(answer).toEqual({ data: expect.any(Array), totalCount: ids.length, hasMore: false });
  });

  it("sorts and pages", () => {
    // As 0 + 2 < 3, there is a next page at offset 2. That one ends at 2 + 1 = 3, so it names no
    // further offset.
    const first = search({ sorts: NEWEST_FIRST, pagination: { limit: 2, offset: 0 } });
    expect(first).toMatchObject({ totalCount: 3, hasMore: true, nextOffset: 2 });
    const last = search({ sorts: NEWEST_FIRST, pagination: { limit: 2, offset: 2 } });
    expect(last).toEqual({ data: expect.any(Array), totalCount: 3, hasMore: false });
    expect([...idsOf(first), ...idsOf(last)]).toEqual([2, 3, 1]);
    const sorts = [{ field: "metadata", direction: "asc" }] as const;
    expect(() => search({ sorts })).toThrow('Invalid sort field: "metadata". Allowed fields: _id, ');
  });

  it("says how it changed the query", () => {
    expect(search({ query: "harbour (old" }).normalizations).toEqual(["operators-unsupported:grouping"]);
    expect(search({ query: "harbour\0" })).toMatchObject({ totalCount: 3 });
  });

  it("leaves out damaged blocks", () => {
    // A lone bracket is no complete JSON, so the block fails the transform to a row. By then it
    // has been found and counted, hence two rows beside a total of 3.
    vault.run("UPDATE block SET annotations_blocks = '[' WHERE _id = 1");
    expect(search({})).toMatchObject({ data: [{}, {}], totalCount: 3, hasMore: false });
  });

  it("names what went wrong", () => {
    vault.run("DROP TABLE fts_block");
    expect(() => search({})).toThrow(
      expect.objectContaining({
        code: "FTS_SEARCH_ERROR",
        message: expect.stringMatching(/^FTS5 search failed: /),
      }),
    );
  });
});

describe("a search with very many matches", () => {
  beforeEach(() => {
    // The ids run from 1001 to 77,500 and serve as mtime too. As the datastore is 1 + id % 3, a
    // third falls to datastore 3, which is left out: 76,500 * 2 / 3 = 51,000 remain.
    vault.run(
      `INSERT INTO block (_id, source_uid, content, sequence, ctime, mtime, datastore, annotations_text,
         annotations_blocks, annotations_marks, id_path)
       SELECT value, value, iif(value = 3001, 'tide tide tide', 'the tide comes in'), 1, 1, value, 1 + value % 3,
         '', '', '', '' FROM json_each(?)`,
      JSON.stringify(Array.from({ length: 76_500 }, (_, index) => 1001 + index)),
    );
  });

  it("finds, narrows, sorts and counts them alike", () => {
    const best = search({ query: "tide", pagination: { limit: 2, offset: 0 } });
    // Block 3001 has the word three times in a shorter text. The others tie and go by id, and
    // since 1001 % 3 = 2 puts 1001 into datastore 3, 1002 comes next.
    expect(idsOf(best)).toEqual([3001, 1002]);
    expect(best).toMatchObject({ totalCount: 51_000, hasMore: true, nextOffset: 2 });
    const filters = { datastoreIds: [1], timeRange: { start: 0, end: 3000, field: "mtime" } };
    const newest = search({ query: "tide", sorts: NEWEST_FIRST, filters });
    // Datastore 1 holds the multiples of 3. From 1002 to 3000 these are (3000 - 1002) / 3 + 1 =
    // 667.
    expect(idsOf(newest)).toEqual(Array.from({ length: 10 }, (_, index) => 3000 - 3 * index));
    expect(newest.totalCount).toBe(667);
  });
});

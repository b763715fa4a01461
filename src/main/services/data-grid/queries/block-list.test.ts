import { describe, expect, it } from "vitest";
import type { UiPagination } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";
import { findBlocksUiPosition } from "./block-positions.ts";
import { InvalidFilterColumnError, InvalidSortColumnError } from "./query-errors.ts";

const FOLDER = { shape: ["structural", "container", "folder"] };

function bookmark(url: string, entity: object = {}) {
  return { entity: { type: "Bookmark", properties: { url }, ...entity } };
}

function emptyVault() {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", { name: "mbox" });
  const datastore = addRow(vault, "datastore", { name: "Mail", datasource });
  addRow(vault, "block_date_types", { type: "startDate" });
  addRow(vault, "block_date_types", { type: "endDate" });
  const add = (content: string, { metadata, startDate, endDate, ...values }: BlockValues = {}) => {
    const text = typeof metadata === "object" ? JSON.stringify(metadata) : metadata;
    const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]", metadata: text ?? null };
    const id = addRow(vault, "block", { datastore, source_uid: content, content, ...json, ...values });
    for (const [type, date_value] of [startDate, endDate].entries()) {
      if (date_value !== undefined) addRow(vault, "block_dates", { block: id, type: type + 1, date_value });
    }
    return id;
  };
  return { vault, add };
}

interface BlockValues {
  readonly metadata?: object | string;
  readonly startDate?: number;
  readonly endDate?: number;
  readonly [column: string]: unknown;
}

function namesIn(vault: QueryConnection, filter: object, sorts: readonly (readonly [string, string])[] = []) {
  const filters = "field" in filter ? [{ operator: "eq", ...filter } as never] : [];
  const order = sorts.map(([field, direction]) => ({ field, direction }) as never);
  const { rows, total } = executeBlocksUiQuery(vault, filters, order, {});
  expect(total).toBe(rows.length);
  return rows.map(({ content }) => content);
}

describe("executeBlocksUiQuery", () => {
  it("tells in which folders entries lie, and filters by them", () => {
    const { vault, add } = emptyVault();
    const addEntry = (content: string, metadata: object = {}, container: number | null = null) =>
      add(content, { is_entry: 1, metadata, container });
    addEntry("Bill", { original: { labels: ['"Bills', 'paid"', "Inbox"] } });
    addEntry("Chat");
    addEntry("Clip", { entity: { properties: { notebook: "web.clip7" } } });
    addEntry("Draft", { processed_data: { original_folder_path: "Top of Outlook data file/Büro/Drafts" } });
    addEntry("Essay", { processed_data: { relativePath: "Texts/2024/Essay.md" } });
    const chosen = add("Documents", { metadata: { ...FOLDER, isRoot: true } });
    const folder = add("Recipes", { metadata: FOLDER, container: chosen });
    addEntry("File", {}, chosen);
    addEntry("Rye", {}, add("Bread", { metadata: FOLDER, container: folder }));
    addEntry("Offer", { original: { labels: ["Inbox", "Spam"] } });
    addEntry("Site", { entity: { properties: { notebook: "web design" } } });
    add("A part of the offer");
    const { rows } = executeBlocksUiQuery(vault, [], [{ field: "content", direction: "asc" }], {});
    const shown = rows.flatMap(({ content, folders }) => (folders?.length ? [[content, ...folders]] : []));
    expect(shown).toEqual([
      ["Bill", "Bills, paid", "Inbox"],
      ["Draft", "Büro/Drafts"],
      ["Essay", "Texts/2024"],
      ["Offer", "Inbox", "Spam"],
      ["Rye", "Recipes/Bread"],
      ["Site", "web design"],
    ]);
    const cases = [
      ["eq", "Inbox", "Bill Offer"],
      ["eq", "Bills, paid", "Bill"],
      ["neq", "spam", "Bill Chat Clip Draft Essay File Rye Site"],
      ["in", ["Spam", "Texts/2024"], "Essay Offer"],
      ["startsWith", "recipes", "Rye"],
      ["contains", "BÜRO", "Draft"],
      ["neq", "Nowhere", "Bill Chat Clip Draft Essay File Offer Rye Site"],
      ["isNull", undefined, "Chat Clip File"],
      ["isNotNull", undefined, "Bill Draft Essay Offer Rye Site"],
    ] as const;
    const find = ([operator, value]: (typeof cases)[number]) =>
      namesIn(vault, { field: "folder", operator, value }, [["content", "asc"]]).join(" ");
    expect(cases.map((each) => [each[0], each[1], find(each)])).toEqual(cases);
  });

  it("shows the newest blocks first, with the names of where they come from and all their dates", () => {
    const { vault, add } = emptyVault();
    add("old", { mtime: 1 });
    add("new", { mtime: 2, startDate: 5, endDate: 0 });
    expect(executeBlocksUiQuery(vault, [], [], {})).toMatchObject({
      rows: [
        {
          content: "new",
          datastoreName: "Mail",
          datasourceName: "mbox",
          startDate: 5,
          dateFields: { endDate: 0 },
        },
        { content: "old", dateFields: {} },
      ],
      total: 2,
      hasMore: false,
      nextCursor: "1",
    });
  });

  it("pages by an offset or behind a cursor", () => {
    const { vault, add } = emptyVault();
    vault.transaction(() => {
      for (let mtime = 1; mtime <= 1001; mtime += 1)
        add("a", { mtime, startDate: mtime % 2 ? mtime : undefined });
    });
    const page = (pagination: UiPagination, field = "_id", direction: "asc" | "desc" = "asc") => {
      const { rows, total, hasMore, nextCursor } = executeBlocksUiQuery(
        vault,
        [],
        [{ field, direction }],
        pagination,
      );
      expect(total).toBe(1001);
      return [rows[0]?._id, rows.length, hasMore, nextCursor];
    };
    expect(page({})).toEqual([1, 50, true, "50"]);
    expect(page({ limit: 0, offset: -1 })).toEqual([1, 50, true, "50"]);
    expect(page({ limit: -1 })).toEqual([1, 1, true, "1"]);
    expect(page({ limit: 5000 })).toEqual([1, 1000, true, "1000"]);
    expect(page({ offset: 1000 })).toEqual([1001, 1, false, "1001"]);
    expect(page({ offset: 1001 })).toEqual([undefined, 0, false, undefined]);
    expect(page({ cursor: "999", limit: 2, offset: 7 })).toEqual([1000, 2, true, "1001"]);
    expect(page({ cursor: "1001", limit: 2 })).toEqual([undefined, 0, false, undefined]);
    const byTime = { cursorField: "editedTime", cursorDirection: "before", limit: 2 } as const;
    expect(page({ ...byTime, cursor: "1970-01-01T00:00:00.010Z" }, "editedTime", "desc")).toEqual([
      9,
      2,
      true,
      "8",
    ]);
    const byDate = { cursorField: "startDate", limit: 2 };
    expect(page({ ...byDate, cursor: "4" }, "startDate")).toEqual([5, 2, true, "7"]);
    expect(page({ ...byDate, cursor: "soon" }, "startDate")).toEqual([1, 2, true, "3"]);
    expect(page({ cursorField: "bookmarkUrl", cursor: "1", limit: 1 })).toEqual([1, 1, true, undefined]);
  });

  it.each(["after", "before"] as const)(
    "pages by time %s a cursor to what has none, and no further",
    (way) => {
      const { vault, add } = emptyVault();
      for (const mtime of [0, 10, 20, 30]) add(`${mtime}`, { mtime });
      const sorts = [{ field: "editedTime", direction: way === "after" ? "asc" : "desc" }] as const;
      const pageBehind = (cursor: string) => {
        const pagination = { cursor, cursorField: "editedTime", cursorDirection: way, limit: 2 };
        const { rows, nextCursor } = executeBlocksUiQuery(vault, [], sorts, pagination);
        return [rows.map(({ content }) => content), nextCursor];
      };
      expect(pageBehind("20")).toEqual([[way === "after" ? "30" : "10", "0"], "0"]);
      expect(pageBehind("0")).toEqual([[], undefined]);
    },
  );

  it("finds a page of many blocks and one of few alike, whatever their times", () => {
    const { vault, add } = emptyVault();
    vault.transaction(() => {
      for (let index = 0; index < 600; index += 1) {
        add(`${index}`, {
          mtime: index,
          ctime: -1 - index,
          is_entry: index % 2,
          is_boundary: Number(index < 300),
        });
      }
    });
    const first = (field: string, sort: string) => {
      const filters = [{ field, operator: "eq", value: true }];
      const sorts = [{ field: sort, direction: "desc" as const }];
      return executeBlocksUiQuery(vault, filters, sorts, { limit: 2, offset: 3 }).rows.map(
        ({ content }) => content,
      );
    };
    expect(first("isEntry", "editedTime")).toEqual(["593", "591"]);
    expect(first("isEntry", "createdTime")).toEqual(["7", "9"]);
    expect(first("isBoundary", "editedTime")).toEqual(["296", "295"]);
    expect(first("isBoundary", "createdTime")).toEqual(["3", "4"]);
  });

  it("puts blocks without a date after all others in both directions", () => {
    const { vault, add } = emptyVault();
    add("undated 1");
    add("late", { startDate: 20 });
    add("undated 2", { endDate: 5 });
    add("early", { startDate: 10 });
    expect(namesIn(vault, {}, [["startDate", "asc"]])).toEqual(["early", "late", "undated 1", "undated 2"]);
    expect(namesIn(vault, {}, [["startDate", "desc"]])).toEqual(["late", "early", "undated 1", "undated 2"]);
    const page = { limit: 2, offset: 1 };
    const { rows } = executeBlocksUiQuery(vault, [], [{ field: "startDate", direction: "asc" }], page);
    expect(rows.map(({ content }) => content)).toEqual(["late", "undated 1"]);
    const order = (field: string) => namesIn(vault, { field, operator: "isNull" }, [["_id", "desc"]]);
    expect(order("startDate")).toEqual(["undated 2", "undated 1"]);
    expect(namesIn(vault, { field: "startDate", operator: "gte", value: new Date(20) })).toEqual(["late"]);
    expect(namesIn(vault, { field: "startDate", operator: "neq", value: "20" })).toEqual(["early"]);
    expect(
      namesIn(vault, { field: "createdTime", operator: "gt", value: "1970-01-01T00:00:00Z" }),
    ).toHaveLength(4);
  });

  it.each([
    ["contains", "lisbon", ["A walk in Lisbon"]],
    ["contains", "0% m", ["Über 50% MORE", "über 50% more"]],
    ["contains", 'say "', ['They say "no']],
    ["startsWith", "a walk", ["A walk in Lisbon"]],
    ["startsWith", "walk", []],
    ["contains", "in", ["A walk in Lisbon"]],
    ["contains", "rye & oats", ["<p>Rye &amp; oats</p>"]],
    ["contains", "<p>", []],
  ])("finds texts that %s %j, with or without a text index", (operator, value, names) => {
    const { vault, add } = emptyVault();
    for (const text of ["A walk in Lisbon", "Über 50% MORE", "über 50% more", 'They say "no']) add(text);
    add("<p>Rye &amp; oats</p>", { searched_text: "Rye & oats" });
    const filter = { field: "content", operator, value };
    expect(namesIn(vault, filter)).toEqual(names);
    vault.run("DROP TRIGGER block_ai");
    expect(namesIn(vault, filter)).toEqual(names);
  });

  it("finds texts that contain what a search finds in them", () => {
    const { vault, add } = emptyVault();
    for (const text of ["A long\u2011term plan", "A LONG-TERM\nplan", "long **-term\u00a0pl**an"]) add(text);
    for (const [value, count] of [
      ["long-term", 2],
      ["-term plan", 3],
    ] as const) {
      expect(namesIn(vault, { field: "content", operator: "contains", value })).toHaveLength(count);
    }
  });

  it("counts and pages through very many texts", () => {
    const { vault, add } = emptyVault();
    add("letter", { mtime: 99_999 });
    vault.run(
      `INSERT INTO block (source_uid, content, sequence, ctime, mtime, is_entry, datastore, annotations_text,
         annotations_blocks, annotations_marks, id_path)
       SELECT value, 'Task ' || value, 1, 1, value, value % 2, 1, '', '', '', '' FROM json_each(?)`,
      JSON.stringify(Array.from({ length: 51_000 }, (_, index) => index + 1)),
    );
    const filters = [{ field: "content", operator: "contains", value: "task" }];
    const isEntry = { field: "isEntry", operator: "eq", value: true };
    const page = { limit: 2, offset: 1 };
    const all = executeBlocksUiQuery(vault, filters, [], page);
    expect([all.total, ...all.rows.map(({ content }) => content)]).toEqual([
      51_000,
      "Task 50999",
      "Task 50998",
    ]);
    const entries = executeBlocksUiQuery(vault, [...filters, isEntry], [], page);
    expect([entries.total, entries.rows[0]?.content]).toEqual([25_500, "Task 50997"]);
    expect(findBlocksUiPosition(vault, "2", filters, [])).toEqual({ offset: 50_999, found: true });
  });

  it("keeps only what belongs in the navigation tree", () => {
    const { vault, add } = emptyVault();
    const container = add("root", { is_boundary: 1 });
    add("entry", { container, is_boundary: 1, is_entry: 1 });
    add("folder", { container, is_boundary: 1, metadata: FOLDER });
    add("paragraph", { container });
    add("damaged", { container, is_boundary: 1, metadata: "{" });
    expect(namesIn(vault, { field: "navTreeOnly", value: false })).toEqual(["root", "entry", "folder"]);
  });

  it("refuses filters and sorts by what is no column", () => {
    const { vault, add } = emptyVault();
    add("a");
    expect(() => namesIn(vault, { field: "password" })).toThrow(InvalidFilterColumnError);
    expect(() => namesIn(vault, { field: "constructor" })).toThrow(InvalidFilterColumnError);
    expect(() => namesIn(vault, {}, [["password", "asc"]])).toThrow(InvalidSortColumnError);
  });
});

describe("bookmarks", () => {
  function vaultOfBookmarks() {
    const { vault, add } = emptyVault();
    const preview = (id: string, url: string, status: string, updated_at: number) =>
      addRow(vault, "link_preview", {
        id,
        source_url: url,
        normalized_url: `${url}/`,
        status,
        updated_at,
        fetched_at: "2024-01-01T00:00:00.000Z",
      });
    add("living", { metadata: bookmark("https://living.example") });
    add("dead", { metadata: bookmark("https://dead.example/", { subtype: "chromium" }) });
    add("new", {
      metadata: { shape: ["list", "item", "bookmark"], original: { url: "HTTPS://NEW.example/" } },
    });
    add("ftp", { metadata: bookmark("ftp://files.example/") });
    add("blank", { metadata: bookmark("https://living.example", { subtype: "" }) });
    add("other", { metadata: bookmark("https://living.example", { subtype: "safari" }) });
    add("note", { metadata: { entity: { type: "Note", properties: { url: "https://living.example" } } } });
    preview("1", "https://living.example", "error", 1);
    preview("2", "https://living.example", "ready", 2);
    preview("3", "https://dead.example", "not_found", 1);
    return vault;
  }

  it.each([
    ["bookmarkUrl", "startsWith", "https://living", ["living"]],
    ["bookmarkUrl", "isNull", undefined, ["blank", "other", "note"]],
    ["linkPreviewStatus", "eq", "ready", ["living"]],
    ["linkPreviewStatus", "isNull", undefined, ["new", "ftp"]],
    ["linkPreviewFetchedAt", "lte", new Date("2024-01-01"), ["living", "dead"]],
    ["linkPreviewExpiresAt", "isNotNull", undefined, []],
    ["deadBookmarkPreview", "eq", true, ["dead"]],
    ["deadBookmarkPreview", "eq", false, ["living"]],
    ["deadBookmarkPreview", "neq", false, ["dead"]],
    ["deadBookmarkPreview", "nin", [false], ["living"]],
    ["deadBookmarkPreview", "isNotNull", undefined, ["living", "dead"]],
    ["deadBookmarkPreview", "isNull", undefined, ["living", "dead", "new", "ftp", "blank", "other", "note"]],
  ])("%s %s %j", (field, operator, value, names) => {
    expect(namesIn(vaultOfBookmarks(), { field, operator, value })).toEqual(names);
  });

  it("bear the address as a browser writes it, and its newest preview", () => {
    const { rows } = executeBlocksUiQuery(vaultOfBookmarks(), [], [], {});
    const fields = rows.map(({ content, bookmarkUrl, linkPreviewStatus }) => [
      content,
      bookmarkUrl,
      linkPreviewStatus,
    ]);
    expect(fields).toEqual([
      ["living", "https://living.example/", "ready"],
      ["dead", "https://dead.example/", "not_found"],
      ["new", "https://new.example/", null],
      ["ftp", null, null],
      ["blank", "https://living.example/", "ready"],
      ["other", null, null],
      ["note", null, null],
    ]);
    expect(rows[0]).toMatchObject({
      linkPreviewFetchedAt: new Date("2024-01-01"),
      linkPreviewHasImage: false,
    });
  });
});

describe("findBlocksUiPosition", () => {
  it("finds nothing that the filters leave out or that is no id", () => {
    const { vault, add } = emptyVault();
    for (const is_boundary of [0, 1, 1]) add("a", { is_boundary });
    const filters = [{ field: "navTreeOnly", operator: "eq" }];
    const notFound = { offset: -1, found: false };
    expect(findBlocksUiPosition(vault, "1", filters, [])).toEqual(notFound);
    expect(findBlocksUiPosition(vault, "99", [], [])).toEqual(notFound);
    expect(findBlocksUiPosition(vault, "one", [], [])).toEqual(notFound);
    const byId = [{ field: "_id", direction: "asc" as const }];
    expect(findBlocksUiPosition(vault, "3rd", [], byId)).toEqual({ offset: 2, found: true });
  });
});

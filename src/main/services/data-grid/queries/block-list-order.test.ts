import { expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { type Random, randomFrom, upTo } from "../../../libs/testing/random-from.ts";
import { executeBlocksUiQuery } from "./block-list.ts";
import { findBlocksUiPosition } from "./block-positions.ts";

const BLOCK_COUNT = 300;
const ROUNDS = 300;
const DIRECTIONS = ["asc", "desc"] as const;

const isOf = (...shape: string[]) =>
  shape.map((part, index) => `b.metadata ->> '$.shape[${index}]' = '${part}'`).join(" AND ");
const dateOf = (type: number) =>
  `(SELECT date_value FROM block_dates WHERE block = b._id AND type = ${type})`;
const BOOKMARK_URL = `CASE WHEN ${isOf("list", "item", "bookmark")} OR b.metadata ->> '$.entity.type' = 'Bookmark'
    AND ifnull(b.metadata ->> '$.entity.subtype', 'chromium') = 'chromium'
  THEN ifnull(b.metadata ->> '$.entity.properties.url', b.metadata ->> '$.original.url') END`;
const PREVIEW = `(SELECT status FROM link_preview
  WHERE ${BOOKMARK_URL} IN (source_url, normalized_url) ORDER BY updated_at DESC LIMIT 1)`;

/** Each with what it means. */
const FILTERS: readonly (readonly [field: string, operator: string, value: unknown, condition: string])[] = [
  ["content", "contains", "mass", "b.content LIKE '%mass%'"],
  ["content", "contains", "ss%", "b.content LIKE '%ss!%%' ESCAPE '!'"],
  ["content", "contains", "s_", "b.content LIKE '%s!_%' ESCAPE '!'"],
  ["content", "contains", 'we "', `b.content LIKE '%we "%'`],
  ["content", "startsWith", "ÄRg", "b.content LIKE 'ÄRg%'"],
  ["content", "endsWith", "kilo", "b.content LIKE '%kilo'"],
  ["datastoreId", "eq", 1, "b.datastore = 1"],
  ["container", "isNull", undefined, "b.container IS NULL"],
  ["container", "nin", [1, 2], "b.container NOT IN (1, 2)"],
  ["isEntry", "eq", true, "b.is_entry = 1"],
  ["createdTime", "between", [2, "1970-01-01T00:00:00.007Z"], "b.ctime BETWEEN 2 AND 7"],
  ["createdTime", "lt", 9, "b.ctime < 9 AND b.ctime <> 0"],
  ["editedTime", "isNull", undefined, "b.mtime = 0"],
  ["editedTime", "neq", 3, "b.mtime NOT IN (0, 3)"],
  ["startDate", "neq", 2, `${dateOf(1)} <> 2`],
  ["startDate", "isNull", undefined, `${dateOf(1)} IS NULL`],
  ["endDate", "gte", new Date(2), `${dateOf(2)} >= 2`],
  [
    "navTreeOnly",
    "eq",
    true,
    `b.is_boundary = 1 AND (b.is_entry = 1 OR b.container IS NULL OR ${isOf("structural", "container", "folder")})`,
  ],
  ["bookmarkUrl", "isNull", undefined, `${BOOKMARK_URL} IS NULL`],
  ["bookmarkUrl", "neq", "https://a.example/", `${BOOKMARK_URL} <> 'https://a.example/'`],
  ["linkPreviewStatus", "isNull", undefined, `${BOOKMARK_URL} IS NOT NULL AND ${PREVIEW} IS NULL`],
  ["deadBookmarkPreview", "eq", false, `${PREVIEW} = 'ready'`],
];
const SORTS: readonly (readonly [field: string, term: string])[] = [
  ["editedTime", "b.mtime = 0, b.mtime"],
  ["createdTime", "b.ctime = 0, b.ctime"],
  ["content", "b.content"],
  ["container", "b.container"],
  ["_id", "b._id"],
  ["startDate", `${dateOf(1)} IS NULL, ${dateOf(1)}`],
  ["endDate", `${dateOf(2)} IS NULL, ${dateOf(2)}`],
];

const TEXTS = [
  "Mass",
  "mass%",
  "mas_",
  "ärger",
  "ÄRGER",
  "ÄRgER",
  "kilo",
  "\u212Ailo",
  'we "be',
  "",
  "MASS Kilo",
];
const URLS = ["https://a.example/", "https://b.example", "ftp://c.example"];
const METADATA = [
  null,
  {},
  { shape: ["structural", "container", "folder"] },
  { entity: { type: "Bookmark" } },
  ...URLS.map((url) => ({ entity: { type: "Bookmark", properties: { url } } })),
  { entity: { type: "Bookmark", subtype: "", properties: { url: URLS[0] } } },
  { shape: ["list", "item", "bookmark"], original: { url: URLS[1] } },
  { shape: ["other", "item", "bookmark"], original: { url: URLS[1] } },
].map((metadata) => metadata && JSON.stringify(metadata));

function fill(vault: QueryConnection, random: Random): void {
  const datasource = addRow(vault, "datasource", {});
  for (const _ of upTo(3)) addRow(vault, "datastore", { datasource });
  for (const type of ["startDate", "endDate"]) addRow(vault, "block_date_types", { type });
  for (const updated_at of upTo(3)) {
    const urls = { source_url: random(URLS), normalized_url: random(URLS) };
    const status = random(["ready", "error"]);
    addRow(vault, "link_preview", { id: `${updated_at}`, ...urls, status, updated_at });
  }
  const json = { id_path: "", annotations_blocks: "", annotations_marks: "" };
  for (const index of upTo(BLOCK_COUNT)) {
    const container = index === 0 ? null : random([null, 1, 1 + random(upTo(index))]);
    // None, or some before 1970 as well.
    const times = { mtime: random(upTo(20)), ctime: random([0, 0, 0, ...upTo(20)]) - 3 };
    const marks = { is_entry: random([0, 1]), is_boundary: random([0, 1]), metadata: random(METADATA) };
    const values = { datastore: random([1, 2, 3]), container, content: random(TEXTS), ...times, ...marks };
    const block = addRow(vault, "block", { ...values, ...json });
    for (const type of random([[], [1], [1, 2]])) {
      addRow(vault, "block_dates", { block, type, date_value: random(upTo(5)) });
    }
  }
}

// Which index, text search or order of steps is used depends on the request and on how many blocks pass.
it("lists and places blocks as a plain query does, whichever way it takes", () => {
  const vault = tempVault();
  const random = randomFrom(7);
  vault.transaction(() => fill(vault, random));
  for (const _ of upTo(ROUNDS)) {
    const chosen = upTo(random([0, 1, 1, 2, 3])).map(() => random(FILTERS));
    const order = upTo(random([0, 1, 2])).map(() => ({ sort: random(SORTS), direction: random(DIRECTIONS) }));
    const conditions = chosen.map(([, , , condition]) => `(${condition})`);
    const terms = order.map(({ sort: [, term], direction }) => `${term} ${direction}`);
    const blocks = vault.all<{ _id: number }>(
      `SELECT b._id FROM block b NOT INDEXED WHERE ${["true", ...conditions].join(" AND ")}
       ORDER BY ${terms.join(", ") || "b.mtime = 0, b.mtime DESC"}, b._id`,
    );
    const expected = blocks.map(({ _id }) => _id);

    const filters = chosen.map(([field, operator, value]) => ({ field, operator, value }));
    const sorts = order.map(({ sort: [field], direction }) => ({ field, direction }));
    const page = { limit: random([1, 3, 50]), offset: random([0, 2, random(upTo(BLOCK_COUNT))]) };
    const { rows, total } = executeBlocksUiQuery(vault, filters, sorts, page);
    const request = JSON.stringify({ filters, sorts, page });
    const expectedPage = expected.slice(page.offset, page.offset + page.limit);
    expect([total, ...rows.map(({ _id }) => _id)], request).toEqual([expected.length, ...expectedPage]);
    const sought = random([...expected, 1]);
    const { offset } = findBlocksUiPosition(vault, `${sought}`, filters, sorts);
    expect(offset, request).toBe(expected.indexOf(sought));
  }
});

import { describe, expect, it } from "vitest";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { findTexts } from "./find-texts.ts";
import { findInPortions } from "./portioned-matches.ts";
import { readSearchTree } from "./search-tree.ts";

function vaultWith(texts: readonly string[]): QueryConnection {
  const vault = tempVault();
  addRow(vault, "datasource", { _id: 1 });
  addRow(vault, "datastore", { _id: 1, datasource: 1 });
  vault.run(
    `INSERT INTO block (_id, source_uid, content, sequence, ctime, mtime, datastore, annotations_text,
       annotations_blocks, annotations_marks, id_path)
     SELECT key + 1, key, value, 1, 1, key, 1, '', '', '', '' FROM json_each(?)`,
    JSON.stringify(texts),
  );
  return vault;
}

const PAGE = { limit: 10, offset: 0 };

describe("a search for what people type", () => {
  const TEXTS = [
    "AI",
    "She said it again: the ethics of AI",
    "使用AI技术。今天天气",
    "오늘 날씨가 좋다",
    "A baguette 🥖 for 100% of €1,234",
    "Cafe\u0301 and re\u0301sume\u0301",
    "A café in C++ and α+β",
    "Vitamin C",
    "Ethics without it",
    "É, ça va",
    "O’Brien didn't call",
    "No idea 🤷\u200d♀\ufe0f",
    "First 1\ufe0f\u20e3, then 🏳\ufe0f\u200d🌈",
  ];

  it.each([
    ["AI", [1, 2, 3]],
    ["ai", [1, 2, 3]],
    ["天气", [3]],
    ["날씨", [4]],
    ["🥖", [5]],
    ["🤷\u200d♀\ufe0f", [12]],
    ["idea 🤷\u200d♀\ufe0f", [12]],
    ["🤷\u200d♂\ufe0f", []],
    ["1\ufe0f\u20e3", [13]],
    ["🏳\ufe0f\u200d🌈", [13]],
    ["100%", [5]],
    ["€1,234", [5]],
    ["α+β", [7]],
    ["C++", [7]],
    ["c", [7, 8]],
    ["café", [6, 7]],
    ["Cafe\u0301", [6, 7]],
    ["é", [10]],
    ["E\u0301", [10]],
    ["o'brien", [11]],
    ["O’Brien didn’t", [11]],
    ["AI ethics", [2]],
    ["ethics NOT AI", [9]],
    ["AI NOT ethics", [1, 3]],
    ["AI OR vitamin", [1, 2, 3, 8]],
    ["it AND (ethics)", []],
    ['"it again"', [2]],
    ['"of AI" OR "C', []],
    ["_", []],
    ["%", [5]],
    ["", []],
    ['"', []],
    ["\0", []],
    ["NOT", []],
    [TEXTS.join(" ").repeat(200), []],
    [`"${"baguette ".repeat(20_000)}"`, []],
  ])("finds %s", (query, ids) => {
    const vault = vaultWith(TEXTS);
    const best = findTexts(vault, { query, scope: undefined }, [], PAGE);
    expect(best.ranked.map(({ _id }) => _id).toSorted((a, b) => a - b)).toEqual(ids);
    expect(best.totalCount).toBe(ids.length);
    const latest = findTexts(
      vault,
      { query, scope: undefined },
      [{ field: "mtime", direction: "desc" }],
      PAGE,
    );
    expect(latest.ranked.map(({ _id }) => _id)).toEqual(ids.toReversed());
  });
});

describe("a search that finds nothing as it was typed", () => {
  const TEXTS = [
    "Reiseführer München",
    "MÜNCHEN im Herbst",
    "Mu\u0308nchner Freiheit",
    "За\u0301мок, музе\u0301й и ёлка",
    "Phố cổ Hà Nội",
    "Łódź and Zoë’s café",
    "The café of Zoe",
    "A crème from Hanover",
    "مَدْرَسَة",
    "Nach İstanbul",
  ];

  it.each([
    ["munchen", [1, 2]],
    ["Munch", [1, 2, 3]],
    ["munchen herbst", [2]],
    ["munchen NOT herbst", [1]],
    ['munchen "*" NOT ""', [1, 2]],
    ["munchen OR lodz", [1, 2, 6]],
    ['"reisefuhrer munchen"', [1]],
    ["hérbst", [2]],
    ["елка", [4]],
    ["замок", [4]],
    ["музей", [4]],
    ["ha noi", [5]],
    ["ha", [5]],
    ["he", []],
    ["zoe's", [6]],
    ["zoe", [7]],
    ["cafe", [6, 7]],
    ["creme NOT hanover", []],
    ["munchhausen", []],
    ["istanbul", [10]],
    ["مدرسة", []],
  ])("finds %s whatever the accents", (query, ids) => {
    const vault = vaultWith(TEXTS);
    const find = (isForPeople: boolean) =>
      findTexts(vault, { query, scope: undefined, isForPeople }, [], PAGE);
    expect(
      find(true)
        .ranked.map(({ _id }) => _id)
        .toSorted((a, b) => a - b),
    ).toEqual(ids);
    expect(find(false).totalCount).toBe(query === "zoe" ? 1 : 0);
  });
});

it("also looks for other accents where the letters only stand within words", () => {
  const vault = vaultWith(["Тарелка", "Новая ёлка", "Тарелка и сделка", "Стрелка"]);
  const find = (query: string) =>
    findTexts(vault, { query, scope: undefined, isForPeople: true }, [], PAGE).ranked.map(({ _id }) => _id);
  expect(find("елка")).toEqual([2, 1, 4, 3]);
  expect(find("тарелка")).toEqual([1, 3]);
});

it("puts the newest of equally good texts first, for people", () => {
  const vault = vaultWith(["Honey from Ada", "Honey from Bob", "Honey", "Honey, from Eve"]);
  vault.run("UPDATE block SET ctime = CASE _id WHEN 2 THEN 30 WHEN 4 THEN 20 ELSE 10 END");
  const find = (isForPeople: boolean, page = PAGE) =>
    findTexts(vault, { query: "honey", scope: undefined, isForPeople }, [], page).ranked.map(
      ({ _id }) => _id,
    );
  expect(find(true)).toEqual([3, 2, 4, 1]);
  expect(find(true, { limit: 2, offset: 2 })).toEqual([4, 1]);
  // Assistants get the best first, be it by ever so little.
  expect(find(false)).toEqual([3, 2, 1, 4]);
});

it.each(["honey", "AI", "honey AI"])("puts the newest of 3,000 equally good texts with %s first", (query) => {
  const vault = vaultWith(
    Array.from({ length: 3000 }, (_, index) => `Honey and AI, number ${10_000 + index}`),
  );
  // The mails of an archive may stand in any order.
  vault.run("UPDATE block SET ctime = 10000 - _id");
  for (const isForPeople of [true, false]) {
    const search = { query, scope: undefined, isForPeople };
    const find = (offset: number) =>
      findTexts(vault, search, [], { limit: 2, offset }).ranked.map(({ _id }) => _id);
    expect([0, 998, 1000, 2998].map(find)).toEqual([
      [1, 2],
      [999, 1000],
      [1001, 1002],
      [2999, 3000],
    ]);
  }
});

it("keeps the first finds of an entry together, for people", () => {
  const vault = vaultWith([
    "Honey",
    "Honey too",
    "The honey of this year is dark",
    "Honey and honey and jam today",
  ]);
  vault.run("UPDATE block SET is_entry = 1, container = NULL WHERE _id <= 2");
  vault.run("UPDATE block SET container = 1 WHERE _id = 4");
  const search = { query: "honey", scope: undefined, isForPeople: true };
  expect(findTexts(vault, search, [], PAGE).ranked.map(({ _id }) => _id)).toEqual([1, 4, 2, 3]);
});

it.each(["honey", "honey milk", "ai"])(
  "finds %s once in a table, and not in what ChatGPT is told",
  (query) => {
    const text = "Honey, milk and AI";
    const vault = vaultWith([text, text, text, text, text, "Bread"]);
    const describe = (id: number, processed_data: object, container: number | null) =>
      vault.run(
        "UPDATE block SET metadata = ?, container = ? WHERE _id = ?",
        JSON.stringify({ processed_data }),
        container,
        id,
      );
    describe(1, { blockType: "table" }, null);
    describe(2, { blockType: "table-row" }, 1);
    describe(3, { blockType: "table-cell" }, 2);
    describe(4, { message_type: "user_editable_context" }, null);
    describe(5, { blockType: "user_text" }, 4);
    for (const sorts of [[], [{ field: "mtime", direction: "desc" }] as const]) {
      const { ranked, totalCount } = findTexts(vault, { query, scope: undefined }, sorts, PAGE);
      expect(ranked.map(({ _id }) => _id)).toEqual([1]);
      expect(totalCount).toBe(1);
    }
  },
);

it("begins with the newest of very many texts, whenever they were brought in", () => {
  const vault = vaultWith(Array.from({ length: 4500 }, (_, index) => `Honey ${10_000 + index}`));
  vault.run("UPDATE block SET ctime = 10000 - _id");
  const tree = readSearchTree('"honey"');
  const search = { tree, indexed: tree, scope: undefined, isForPeople: true, isLong: true };
  const read = (offset: number) =>
    findInPortions(vault, search, { limit: 1000, offset }).ranked.map(({ _id }) => _id);
  expect(read(0).slice(0, 3)).toEqual([1, 2, 3]);
  expect(new Set([0, 1000, 2000, 3000, 4000].flatMap(read)).size).toBe(4500);
});

it("finds a half-remembered sentence among very many texts with its words, and reaches all of them", () => {
  const others = Array.from(
    { length: 4500 },
    (_, index) => `when that ${"filler ".repeat(20)} was there ${index}`,
  );
  const vault = vaultWith(["there was that time when", ...others]);
  const tree = readSearchTree('"that" "was" "there" "when"');
  const read = (offset: number) =>
    findInPortions(vault, { tree, indexed: tree, scope: undefined }, { limit: 1000, offset });
  const first = read(0);
  expect(first.ranked[0]?._id).toBe(1);
  expect(first.totalCount).toBeGreaterThan(4000);
  const ids = [0, 1000, 2000, 3000, 4000].flatMap((offset) => read(offset).ranked.map(({ _id }) => _id));
  expect(new Set(ids).size).toBe(4501);
  expect(ids).toHaveLength(4501);
  expect(read(4000).totalCount).toBe(4501);
});

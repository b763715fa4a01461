import { expect, it } from "vitest";
import { parseHighlights } from "./parse-highlights.ts";
import { parseRaindropCsv } from "./parse-raindrop-csv.ts";

const HEADER = "id,title,note,excerpt,url,folder,tags,created,cover,highlights,favorite";

it("reads the rows of a backup, and tells which it can't use", () => {
  const lines = [
    `\uFEFF${HEADER}`,
    '1,"Soup, hot",,"Two\nlines",https://soup.example,Work / Clients,"a, b",2024-05-01T08:00:00Z,,"[""x""]",true',
    "2,No address,,, ,,,,,,",
    "3,,,,https://c.example,Work,b,,,[],false",
  ];
  const { rows, warnings, sourceAnalysis } = parseRaindropCsv(lines.join("\r\n"), { fileName: "a.csv" });
  expect(rows).toMatchObject([
    {
      id: "1",
      title: "Soup, hot",
      excerpt: "Two\nlines",
      folderPath: ["Work", "Clients"],
      tags: ["a", "b"],
      highlightItems: [{ id: "csv-1", text: "x" }],
      favorite: true,
      rowNumber: 2,
    },
    { id: "3", title: "", highlights: "[]", favorite: false, rowNumber: 4 },
  ]);
  expect(rows[1]).not.toHaveProperty("highlightItems");
  expect(warnings).toMatchObject([{ rowNumber: 3, details: { hasId: true, hasUrl: false } }]);
  expect(sourceAnalysis).toEqual({
    sourceMode: "csv",
    fileName: "a.csv",
    totalRows: 3,
    bookmarks: 2,
    collections: 2,
    rowsWithNotes: 0,
    rowsWithExcerpts: 1,
    rowsWithCovers: 0,
    rowsWithHighlights: 2,
    favoriteRows: 1,
    uniqueTags: 2,
    warnings: 1,
  });
});

it("cuts folders only between their names", () => {
  const read = (...folders: readonly string[]) => {
    const lines = folders.map((folder, index) => `${index},,,,https://a.example,${folder},,,,,`);
    const { rows } = parseRaindropCsv([HEADER, ...lines].join("\n"), { fileName: "" });
    return rows.map(({ folderPath }) => folderPath);
  };
  expect(read("Apps/Services / AI Tools", "Apps/Services")).toEqual([
    ["Apps/Services", "AI Tools"],
    ["Apps/Services"],
  ]);
  expect(read("Apps/Services")).toEqual([["Apps", "Services"]]);
});

it("ties notes to their highlights", () => {
  const cell = "Highlight:Files last.\nNote: The point.\n\nTwice\n\nHighlight: Two\nlines\nHighlight: Three";
  expect(parseHighlights(cell)).toEqual([
    { id: "csv-1", text: "Files last.", note: "The point.\nTwice" },
    { id: "csv-4", text: "Two\nlines" },
    { id: "csv-6", text: "Three" },
  ]);
});

it("refuses another table", () => {
  const parse = () => parseRaindropCsv("Title,Author\nEmma,Jane Austen", { fileName: "" });
  expect(parse).toThrow("Raindrop CSV is missing required headers: id, url");
});

it.each([
  ['["one", "two"]', ["csv-1 one", "csv-2 two"]],
  [
    '[{"_id": "a", "text": " one "}, {"text": "", "content": "two"}, [], {"content": "three", "id": 7}]',
    ["a one", "7 three"],
  ],
  ["one\r\n\r\nthree", ["csv-1 one", "csv-3 three"]],
  ["one\n\ntwo", ["csv-1 one", "csv-2 two"]],
  ["42", undefined],
  ["null", undefined],
  ['["", " "]', undefined],
  [" ", undefined],
])("finds the highlights in %j", (cell, expected) => {
  expect(parseHighlights(cell)?.map(({ id, text }) => `${id} ${text}`)).toEqual(expected);
});

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { paragraph, table, writeDocx } from "../../../plugins/word/testing/write-docx.ts";
import { textAt, tinyPdf } from "../../pdf/testing/tiny-pdf.ts";
import { getBlockifier } from "./get-blockifier.ts";

const FILE_UID = "filesystem:/papers/File";
const PARSERS: Readonly<Record<string, string>> = { csv: "plain-text", text: "plain-text" };
const ROWS = (count: number) => `name,age\n${"Ann, 7\n".repeat(count)}`;

async function blockify(
  key: string,
  content: string | Uint8Array | ((path: string) => Promise<unknown>),
  parentSourceUid = FILE_UID,
) {
  const folder = tempFolder();
  const path = join(folder, `a.${key}`);
  if (typeof content === "function") await content(path);
  else writeFileSync(path, content);
  const blockifier = await getBlockifier(key);
  return blockifier!({
    absolutePath: path,
    relativePath: `a.${key}`,
    extension: key,
    parentSourceUid,
    ctime: new Date(1),
    mtime: new Date(2),
    caps: {
      readBytes: async (file) => readFileSync(file),
      makeTempDir: async (label) => {
        const media = join(folder, encodeURIComponent(label));
        mkdirSync(media);
        return media;
      },
    },
  });
}

it.each([
  ["markdown", "\uFEFF# Title\n\nText", ["# Title", "Text"], { heading: 1, paragraph: 1 }],
  ["text", Buffer.from("# Grüße\r\n  *1*\r\n\r\n```", "latin1"), ["# Grüße\n  *1*", "```"], {}],
  ["text", Buffer.from("\uFEFF京都\rA\r\rB", "utf16le"), ["京都\nA", "B"], {}],
  ["pdf", tinyPdf([textAt(50, 700, "Some text.")]), ["Some text."], { logicalBlockCount: 1, pageCount: 1 }],
  [
    "csv",
    "\uFEFFname,7,3\nAnn, x ,y,z\n\nBob",
    ["3: y | 7:  x  | name: Ann | z", "name: Bob"],
    { rowCount: 2 },
  ],
  [
    "word",
    (path: string) => writeDocx(path, paragraph("Hello") + table(["A"])),
    ["Hello", "A", "A", "A"],
    { paragraphCount: 1, tableCount: 1 },
  ],
] as const)("hangs the text of a %s file below the block of the file", async (key, content, texts, stats) => {
  const result = await blockify(key, content);
  expect(result.blocks.map((block) => block.content)).toEqual(texts);
  expect(result.stats ?? {}).toMatchObject(stats);
  const uids = new Set([FILE_UID, ...result.blocks.map(({ source_uid }) => source_uid)]);
  expect(uids.size).toBe(texts.length + 1);
  for (const { container, metadata } of result.blocks) {
    expect(uids).toContain(container);
    expect(metadata!.processed_data!.parserDatasource).toBe(PARSERS[key] ?? key);
  }
});

it.each([
  [
    "of a bank",
    "Datum;Posten;Betrag\n02.05.2024;Strom;1.234,56",
    "Datum: 02.05.2024 | Posten: Strom | Betrag: 1.234,56",
  ],
  [
    "in quotes",
    '"Tag";"Wer, was";"EUR"\r\n"1.";"REWE";"-12,50"\r\n',
    "Tag: 1. | Wer, was: REWE | EUR: -12,50",
  ],
  [
    "without names",
    "02.05.2024;Gas;9,10\n03.05.2024;Strom;12,50",
    "02.05.2024: 03.05.2024 | Gas: Strom | 9,10: 12,50",
  ],
  ["of a spreadsheet", Buffer.from("sep=;\r\nStraße;cm\r\nWeg;1,5", "latin1"), "Straße: Weg | cm: 1,5"],
  [
    "with tabs",
    Buffer.from("\uFEFFName, Ort\tcm\nAnn, Ulm\t1,5", "utf16le"),
    "Name, Ort: Ann, Ulm | cm: 1,5",
  ],
  ["below a title", "Budget 2024,,,\nRent,900,910,920,", "Budget 2024: Rent | 900 | 910 | 920"],
  ["below a mere title", "Budget 2024\nRent,900,,920", "Budget 2024: Rent | 900 |  | 920"],
  ["with a name twice", "Name,Phone,Phone\nAnn,1,2", "Name: Ann | Phone: 1 | Phone: 2"],
  ["with stray quotes", 'Item,Size\nScreen,24" wide', 'Item: Screen | Size: 24" wide'],
  ["with lists in cells", "name,tags,age\nAnn,x;y\nBob,x;z", "name: Ann | tags: x;y"],
  ["of one column", "Buy\nTea\nBread; milk\nRice, oats", "Buy: Tea"],
  [
    "below a title with a comma",
    "Account, May\n01.05.;1.234,56\n02.05.;-7,00",
    "Account, May: 01.05. | 1.234,56",
  ],
  ["of numbers below a title", "Budget\nYear,EUR\n2024,900\n2025,950", "Budget: Year | EUR"],
  ["of amounts alone", "EUR\n1,50\n2,50", "EUR: 1,50"],
  ["of numbers", "2,3,1\n4,5,6", "1: 6 | 2: 4 | 3: 5"],
])("keeps every cell of a table %s", async (_, content, text) => {
  expect((await blockify("csv", content)).blocks[0]!.content).toBe(text);
});

it("takes a text of endless lines in by pieces, and refuses what is no text", async () => {
  const { blocks } = await blockify("text", "```\n".repeat(500_000) + "word ".repeat(500_000));
  expect(blocks.length).toBeLessThan(5000);
  expect(blocks.every(({ content }) => content.length <= 1_000_000)).toBe(true);
  await expect(blockify("text", new Uint8Array([0x50, 0x4b, 3, 4, 0, 0]))).rejects.toThrow("else than text");
});

it("tells the properties of a note one by one", async () => {
  const { blocks } = await blockify("markdown", "---\ntags: [rye, oats]\n---\nText");
  expect(blocks[0]!.metadata).toMatchObject({ blockType: "frontmatter", parsed: { tags: ["rye", "oats"] } });
});

it.each([
  ["pdf", tinyPdf([""]), { skippedNoTextLayer: 1 }],
  ["csv", ROWS(5001), { skippedTooManyRows: 1, rowCount: 5001 }],
  ["csv", 'name\n"Ann', { parseError: 1 }],
  ["csv", "name,age\n", undefined],
])("says why a %s file stays without text", async (key, content, stats) => {
  expect(await blockify(key, content)).toEqual({ blocks: [], resources: [], ...(stats && { stats }) });
});

it("takes in tables up to a size, and knows no other kinds", async () => {
  expect((await blockify("csv", ROWS(5000))).blocks).toHaveLength(5000);
  expect(await getBlockifier("docx")).toBeUndefined();
});

it("tells the same text in two PDF files apart whose names differ by a capital letter", async () => {
  const content = tinyPdf([textAt(50, 700, "Some text.")]);
  const files = ["filesystem:/papers/fax.pdf", "filesystem:/papers/FAX.pdf"];
  const results = await Promise.all(files.map((file) => blockify("pdf", content, file)));
  const uids = results.flatMap(({ blocks }) => blocks.map(({ source_uid }) => source_uid));
  expect(new Set(uids).size).toBe(2);
});

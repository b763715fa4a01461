/*
 * Tests reading and writing CSV, each with the defaults and with options that change them, and
 * finally both together as streams.
 */
import { pipeline } from "node:stream/promises";
import { describe, expect, it } from "vitest";
import { createCsvParser, createCsvStringifier, parseCsvSync, stringifyCsvSync } from "./csv.ts";

describe("reading CSV", () => {
  it("names fields by the header, past a byte-order mark and empty lines", () => {
    expect(parseCsvSync('\uFEFFa,b\r\n\r\n1,"x\ny"\r\n')).toEqual([{ a: "1", b: "x\ny" }]);
    expect(parseCsvSync(Buffer.from("1;2"), { columns: ["a", "b"], delimiter: ";" })).toEqual([
      { a: "1", b: "2" },
    ]);
  });

  // Each malformed text is read twice: the defaults throw, and the matching option lets it pass.
  // The surplus field "2" is dropped then, as no column names it.
  it("refuses malformed records unless told to accept them", () => {
    expect(() => parseCsvSync("a\n1,2")).toThrow(/Record Length/);
    expect(parseCsvSync("a\n1,2", { relaxColumnCount: true })).toEqual([{ a: "1" }]);
    expect(() => parseCsvSync('a\nsay "hi"')).toThrow(/Quote/);
    expect(parseCsvSync('a\nsay "hi"', { relaxQuotes: true })).toEqual([{ a: 'say "hi"' }]);
  });

  // In "2#3" the sign stands inside a line, so it remains data even with comments switched on.
  it("knows comments only when asked", () => {
    const text = "a\n#1\n2#3";
    expect(parseCsvSync(text)).toEqual([{ a: "#1" }, { a: "2#3" }]);
    expect(parseCsvSync(text, { comment: "#", commentNoInfix: true })).toEqual([{ a: "2#3" }]);
  });
});

describe("writing CSV", () => {
  it("writes the header first, then pages of records without it", () => {
    expect(stringifyCsvSync([], ["a", "b"])).toBe("a,b\n");
    expect(stringifyCsvSync([{ b: "x,y", a: "", c: 1 }], ["a", "b"], { header: false })).toBe(',"x,y"\n');
    // Only with `quoted` does an empty field get quotes; the line before shows it as nothing at
    // all.
    expect(stringifyCsvSync([{ a: "" }], ["a"], { quoted: "always" })).toBe('"a"\n""\n');
  });

  it("gives back every text when its stream is read", async () => {
    // The second column keeps the record with the empty text from becoming an empty line, which
    // the parser would skip.
    const records = ["", " a ", 'say "hi"', "1\r2", "1\n2", "1\r\n", "\uFEFF", "#"].map((text) => ({
      text,
      id: "1",
    }));
    const read: unknown[] = [];
    await pipeline(records, createCsvStringifier(["text", "id"]), createCsvParser(), async (rows) => {
      for await (const row of rows) read.push(row);
    });
    expect(read).toEqual(records);
  });
});

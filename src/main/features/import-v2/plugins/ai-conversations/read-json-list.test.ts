import { expect, it } from "vitest";
import { collect } from "../../framework/testing/collect.ts";
import { readJsonList } from "./read-json-list.ts";

async function* inPieces(json: string, size: number): AsyncGenerator<Uint8Array> {
  const bytes = Buffer.from(json);
  for (let start = 0; start < bytes.length; start += size) yield bytes.subarray(start, start + size);
}

const ITEMS = [{ a: 'x"],\\', "[b": [1, { c: '\\\\"é\u{1F600}' }] }, [], "}", -1.5, null, [[["["]]]];

it.each([
  ["a list", JSON.stringify(ITEMS), ITEMS],
  ["an indented list", `\uFEFF\n${JSON.stringify(ITEMS, null, 2)}\r\n`, ITEMS],
  ["a list without items", " [ \n ] ", []],
])("reads %s, wherever its pieces end", async (_, json, items) => {
  for (let size = 1; size <= 20; size += 1) {
    expect(await collect(readJsonList(inPieces(json, size)))).toEqual(items);
  }
});

it.each(['{"a":1}', "[1] [2]", "[1,]", "[,1]", '[{"a":1]]', '[{"a":1}', '["a', "", "null"])(
  "refuses %s",
  async (json) => {
    await expect(collect(readJsonList(inPieces(json, 4)))).rejects.toThrow(SyntaxError);
  },
);

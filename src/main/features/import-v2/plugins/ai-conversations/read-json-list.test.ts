import { expect, it } from "vitest";
import { collect } from "../../framework/testing/collect.ts";
import { readJsonList } from "./read-json-list.ts";

async function* inPieces(json: string, size: number): AsyncGenerator<Uint8Array> {
  const bytes = Buffer.from(json);
  for (let start = 0; start < bytes.length; start += size) yield bytes.subarray(start, start + size);
}

const EXPORTER = "Parrot";
const ITEMS = [{ a: 'x"],\\', "[b": [1, { c: '\\\\"é\u{1F600}' }] }, [], "}", -1.5, null, [[["["]]]];

it.each([
  ["a list", JSON.stringify(ITEMS), ITEMS],
  ["an indented list", `\uFEFF\n${JSON.stringify(ITEMS, null, 2)}\r\n`, ITEMS],
  ["a list without items", " [ \n ] ", []],
])("reads %s, wherever its pieces end", async (_, json, items) => {
  for (let size = 1; size <= 20; size += 1) {
    expect(await collect(readJsonList(inPieces(json, size), EXPORTER))).toEqual(items);
  }
});

it.each([
  ['{"a":1}', "holds no conversations of Parrot. Please choose the whole export"],
  ["PK\u0003\u0004", "holds no conversations of Parrot"],
  ["null", "holds no conversations of Parrot"],
  ["", "is empty. Please ask Parrot for the export again."],
  ["[1] [2]", "is damaged after its last conversation"],
  ['[{"a":1}]]', "is damaged after its last conversation"],
  ["[1,]", "is damaged in conversation 2. Please ask Parrot"],
  ["[,1]", "is damaged in conversation 1"],
  ['[{"a":1]]', "is damaged in conversation 1"],
  ['[{"a":1},{"b":[2]', "breaks off in conversation 2. Please ask Parrot"],
  ['["a', "breaks off in conversation 1"],
])("says what is wrong with %j", async (json, reason) => {
  const items = collect(readJsonList(inPieces(json, 4), EXPORTER));
  await expect(items).rejects.toThrow(`The file ${reason}`);
});

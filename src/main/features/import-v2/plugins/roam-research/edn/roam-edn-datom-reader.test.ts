/*
 * Tests the datom reader by way of `readRoamDatoms`, so that the joining of chunks is tested along
 * with the syntax. `read` cuts a text into chunks of a given size and collects the reported facts,
 * and the same outcome is expected whatever the size.
 */
import { expect, it } from "vitest";
import { readRoamDatoms } from "./read-roam-datoms.ts";
import type { EdnValue } from "./roam-edn-datom-reader.ts";

async function read(text: string, chunkBytes = 1e6) {
  const facts: [number, string, EdnValue][] = [];
  const bytes = Buffer.from(text);
  // Cuts between bytes and not characters: at a size of 1, signs such as "Ü" are split across
  // chunks.
  const chunks = async function* () {
    for (let start = 0; start < bytes.length; start += chunkBytes) {
      yield bytes.subarray(start, start + chunkBytes);
    }
  };
  const { datoms } = await readRoamDatoms(chunks(), (...fact) => facts.push(fact));
  return { datoms, facts };
}

/**
 * Raw, so that the backslashes reach the reader. Brackets inside strings and commas used as spaces
 * must not mislead it.
 */
const TEXT = String.raw`#datascript/DB {:schema {}, :datoms [
  [1 :block/uid "a\"b\\\u00e9\n" 9], [1 :block/string nil 9] [2,:block/open,false,9]
  [2 :user/settings {:a ["]" #{[1 2]} ##NaN], :b "}"} 9] [2 :create/time #inst "2020-01-01" 9]
  [3 :edit/time 1614229626805N 9] [3 :block/order 2] [3 :block/refs] [4 :node/title "Ünï 🐦" 9]]}`;

// Values of other attributes and of other kinds are passed over, however deep they go.
it.each([1e6, 7, 1])("reads the datoms of a backup in pieces of %d bytes", async (chunkBytes) => {
  // Nine datoms are counted but six reported: the settings map, the `#inst` value and the
  // `:block/refs` without a value are left out.
  expect(await read(TEXT, chunkBytes)).toEqual({
    datoms: 9,
    facts: [
      [1, ":block/uid", 'a"b\\é\n'],
      [1, ":block/string", null],
      [2, ":block/open", false],
      [3, ":edit/time", 1_614_229_626_805],
      [3, ":block/order", 2],
      [4, ":node/title", "Ünï 🐦"],
    ],
  });
});

it("passes over values that are nested deeper than any stack", async () => {
  // `skipValue` keeps open delimiters in a list instead of calling itself, so this depth costs
  // memory and no stack.
  const depth = 200_000;
  const { datoms } = await read(`{:datoms [[1 :x ${"[".repeat(depth)}${"]".repeat(depth)} 9]]}`);
  expect(datoms).toBe(1);
});

it.each([
  ["{}", "Roam EDN export does not contain :datoms"],
  ["{:datoms nil}", "Roam EDN :datoms value is not a vector"],
  ["{:datoms [[1 :a 1 9 5]]}", "Expected ] at offset 20"],
  ["{:datoms [[1 :a 1 9]", "Expected [ at offset 20"],
  ['{:datoms [[1 :block/uid "abc 9]]}', "Unterminated EDN string"],
  ["{:datoms [[1 :a {:b 9", "Unterminated EDN delimiter {"],
  ["{:datoms [[1 :a [{] 9]]}", "Expected } at offset 18"],
])("refuses %s", async (text, message) => {
  // Offsets count from the start of the backup, so chunks of 3 bytes must give the same message as
  // one large chunk.
  for (const chunkBytes of [1e6, 3]) await expect(read(text, chunkBytes)).rejects.toThrow(message);
});
